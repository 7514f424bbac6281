// A whole node that kills its own process before it opens or changes a path of this pattern:
//
//   node dying-node.js <pattern> [how many such calls it survives]

import { watchDisk } from './disk-calls.js';

const fatal = new RegExp(process.argv[2] ?? '');
let survives = Number(process.argv[3] ?? 0);
watchDisk((...args) => {
  if (args.some((each) => typeof each === 'string' && fatal.test(each)) && survives-- === 0) {
    console.log('Dying');
    process.kill(process.pid, 'SIGKILL');
  }
});

const { runNode } = await import('../../server.js');
await runNode();
