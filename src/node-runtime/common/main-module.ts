import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';

/** Whether a module is the program that was started, and not imported by another one. */
export function isMainModule(moduleUrl: string): boolean {
  const program = process.argv[1];
  if (program === undefined) return false;
  try {
    // Resolved as Node itself does it: the ending may be missing, and a link may lead here.
    return createRequire(moduleUrl).resolve(program) === fileURLToPath(moduleUrl);
  } catch {
    return false;
  }
}
