// How the node runs other programs: without a shell or a window, with a listed environment, and so
// that a stop also ends whatever they started themselves.

import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { fieldsOf } from '../../public/common/fields.js';
import { textOf } from '../../public/common/text.js';
import { afterWaking } from './awake-time.js';
import { hasErrorCode } from './files.js';
import type { Environment } from './settings.js';

export interface ChildCommand {
  readonly command: string;
  readonly args: readonly string[];
  /** All that the child sees; nothing is inherited. */
  readonly env: Environment;
  readonly cwd?: string;
  /**
   * Whether it notices by itself that this process has ended, and then clears up and ends. Any other
   * child is killed with this process.
   */
  readonly clearsUp?: boolean;
}

export interface ChildLimits {
  /** Written to standard input, which is then closed. */
  readonly input?: string;
  /** With 'latin1', each character of the output stands for one byte. */
  readonly encoding?: 'utf8' | 'latin1';
  /** The limit on standard output, in characters. */
  readonly mostOutput: number;
  /** The limit on standard error, in characters. It is counted and never kept. */
  readonly mostErrors: number;
  /** The time in which the computer sleeps doesn't count. */
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
}

export interface ChildOutcome {
  readonly ending: 'exited' | 'not-started' | 'timed-out' | 'flooded' | 'aborted';
  /** Null unless the child ended by itself. */
  readonly exitCode: number | null;
  readonly output: string;
  /** Missing when the child was not started. */
  readonly processId?: number;
  /** Whether anything came on standard error. */
  readonly wroteErrors?: boolean;
  /** The system's error code, when the child was not started. */
  readonly startFailure?: string;
}

/** What a program needs to start at all, above all on Windows. No secret of the node is among them. */
export const SYSTEM_VARIABLES = [
  'PATH',
  'SYSTEMROOT',
  'WINDIR',
  'TEMP',
  'TMP',
  'LOCALAPPDATA',
  'APPDATA',
  'USERPROFILE',
] as const;

/** The variables with these upper-case names, in whatever case the environment spells them. */
export const listedEnvironment = (
  names: readonly string[],
  environment: Environment = process.env,
): Environment =>
  Object.fromEntries(
    Object.entries(environment).filter(([name]) => names.includes(name.toUpperCase())),
  );

/** Whether a process exists, also one of another user. */
export function isProcessAlive(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return hasErrorCode(error, 'EPERM');
  }
}

const HAS_PROCESS_GROUPS = process.platform !== 'win32';
const ENDING_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
const running = new Set<ChildProcessWithoutNullStreams>();
const clearingUp = new WeakSet<ChildProcessWithoutNullStreams>();

/** Ends a child of `startChild` and its own children at once. */
export function stopChild(child: ChildProcessWithoutNullStreams): void {
  if (child.pid === undefined || !running.has(child)) return;
  if (!HAS_PROCESS_GROUPS) {
    const args = ['/pid', String(child.pid), '/t', '/f'];
    spawn('taskkill', args, { stdio: 'ignore', windowsHide: true }).on('error', () => child.kill());
    return;
  }
  try {
    process.kill(-child.pid, 'SIGKILL');
  } catch {
    // The whole group has ended already.
  }
}

function stopAll(): void {
  for (const child of running) {
    if (!clearingUp.has(child)) stopChild(child);
  }
}

/** Ends this process, which `startChild` has started, and all that it has started itself. */
export function endOwnGroup(): void {
  if (HAS_PROCESS_GROUPS) process.kill(-process.pid, 'SIGKILL');
  else process.exit(1);
}

/**
 * A child in a group of its own does not get the terminal's Ctrl-C, so this process hands it on. A
 * program that handles the signal itself may let its children finish; they end with it at the latest.
 */
function stopAllAndEnd(signal: NodeJS.Signals): void {
  if (process.listenerCount(signal) > 1) return;
  stopAll();
  process.off(signal, stopAllAndEnd);
  process.kill(process.pid, signal);
}

function watchOwnEnd(how: 'on' | 'off'): void {
  process[how]('exit', stopAll);
  for (const signal of ENDING_SIGNALS) process[how](signal, stopAllAndEnd);
}

/** Starts a child with three pipes, for callers that talk to it while it runs. */
export function startChild({ command, args, env, cwd, clearsUp = false }: ChildCommand) {
  const child = spawn(command, args, { env, cwd, windowsHide: true, detached: HAS_PROCESS_GROUPS });
  // A child that ends without reading its input (EPIPE) would otherwise end this process too.
  child.stdin?.on('error', () => undefined);
  if (child.pid === undefined) return child;
  if (running.size === 0) watchOwnEnd('on');
  running.add(child);
  if (clearsUp) clearingUp.add(child);
  child.once('exit', () => {
    // Processes that the child has left behind would keep its pipes open.
    if (HAS_PROCESS_GROUPS) stopChild(child);
    running.delete(child);
    if (running.size === 0) watchOwnEnd('off');
  });
  return child;
}

/** Runs a child to its end. Never fails: what became of the child is in the outcome. */
export function runChild(order: ChildCommand & ChildLimits): Promise<ChildOutcome> {
  const { input = '', mostOutput, mostErrors, timeoutMs, signal } = order;
  return new Promise((resolve) => {
    const nothing = { exitCode: null, output: '' };
    const failToStart = (error: unknown): void =>
      resolve({ ending: 'not-started', ...nothing, startFailure: textOf(fieldsOf(error).code) });
    if (signal?.aborted) return resolve({ ending: 'aborted', ...nothing });
    let child: ChildProcessWithoutNullStreams;
    try {
      child = startChild(order);
    } catch (error) {
      return failToStart(error);
    }
    if (child.pid === undefined) return void child.on('error', failToStart);
    child.on('error', () => undefined);
    const processId = child.pid;

    let ending: ChildOutcome['ending'] = 'exited';
    let output = '';
    let errorLength = 0;
    const stop = (reason: ChildOutcome['ending']): void => {
      if (ending !== 'exited') return;
      ending = reason;
      stopChild(child);
      // A descendant that has left the group may still keep its ends of the pipes open.
      child.stdout.destroy();
      child.stderr.destroy();
    };
    const abort = (): void => stop('aborted');
    const forgetLimit = afterWaking(timeoutMs, () => stop('timed-out'));
    signal?.addEventListener('abort', abort);

    child.stdout.setEncoding(order.encoding ?? 'utf8').on('data', (text: string) => {
      output += text;
      if (output.length > mostOutput) stop('flooded');
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errorLength += text.length;
      if (errorLength > mostErrors) stop('flooded');
    });
    child.on('close', (exitCode) => {
      forgetLimit();
      signal?.removeEventListener('abort', abort);
      const wroteErrors = errorLength > 0;
      const ownExitCode = ending === 'exited' ? exitCode : null;
      resolve({ ending, exitCode: ownExitCode, output, processId, wroteErrors });
    });
    child.stdin.end(input);
  });
}
