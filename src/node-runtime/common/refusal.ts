import type { RefusalCode } from '../../public/common/refusal-codes.js';
import { read, type Shape } from '../../public/common/shapes.js';

/** A service's refusal: the HTTP status and the message that the caller may see. */
export interface Refusal extends Error {
  readonly status: number;
  /** For callers that act on the kind of refusal, on the node or on a page. */
  readonly code?: RefusalCode;
  /** What pages go by in its place, where there is more to say; null where there is nothing to advise. */
  readonly pageCode?: RefusalCode | null | undefined;
  /** Whether it is a trouble of the moment, so that the same may work soon. */
  readonly isPassing?: true;
}

/** Makes a refusal to throw. Errors without a status never show their message to a caller. */
export function refusal(status: number, message: string, code?: RefusalCode): Refusal {
  return Object.assign(new Error(message), code === undefined ? { status } : { status, code });
}

export const passing = (error: Refusal): Refusal => Object.assign(error, { isPassing: true });

export type Refuse = (status: number, text: string, code?: RefusalCode) => Refusal;

/** The refusals of one service, which all begin with its name. */
export const refusalsOf =
  (name: string, usualCode?: RefusalCode): Refuse =>
  (status, text, code = usualCode) =>
    refusal(status, `${name}: ${text}`, code);

export const isRefusal = (error: unknown): error is Refusal =>
  error instanceof Error && 'status' in error && typeof error.status === 'number';

/** A value from outside with its type, or a refusal with the caller's status and message. */
export const demand = <Value>(
  shape: Shape<Value>,
  value: unknown,
  status: number,
  message: string,
): Value => read(shape, value, () => refusal(status, message));

/** False when the attempt is refused. Any other failure, such as a damaged file, is still an error. */
export async function succeeds(attempt: Promise<unknown>): Promise<boolean> {
  try {
    await attempt;
    return true;
  } catch (error) {
    if (isRefusal(error)) return false;
    throw error;
  }
}
