// A desktop program as a process of a test:  node desktop-program.js NAME PORT [CREDENTIAL_FILE]

import { runCompanion } from '../../../companion.js';
import { runAsProcess } from '../../../desktop/program.js';
import { runShell } from '../../../desktop.js';
import { credentialIn } from '../../support/desktop.js';

const [name, port, credentialFile] = process.argv.slice(2);
await runAsProcess(name === 'shell' ? runShell : runCompanion, {
  port: Number(port),
  ...(credentialFile && { credential: async () => credentialIn(credentialFile) }),
});
