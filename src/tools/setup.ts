// Installs what is too large to come with `npm start`.
//
//   npm run setup -- model [PATH]    a language model: the default one, or a GGUF file of yours
//   npm run setup -- listening       the offline recognizer of the desktop programs

import { resolve } from 'node:path';
import { messageOf } from '../public/common/text.js';
import { setUpListening } from './setup/listening.js';
import { setUpModel } from './setup/model.js';

// npm runs its scripts in the project's folder and says in INIT_CWD where it was called.
const typedPath = (path: string): string => resolve(process.env.INIT_CWD ?? '', path);

const engines: Readonly<Record<string, (argument?: string) => Promise<unknown>>> = {
  model: (path) => setUpModel(path === undefined ? {} : { ownFile: typedPath(path) }),
  listening: () => setUpListening(),
};

const [name = '', argument] = process.argv.slice(2);
if (!Object.hasOwn(engines, name)) {
  console.error('Use: npm run setup -- model [PATH] | listening');
  process.exit(2);
}
try {
  await engines[name]?.(argument);
} catch (error) {
  console.error(messageOf(error));
  process.exit(1);
}
