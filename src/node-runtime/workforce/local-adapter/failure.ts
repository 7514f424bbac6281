import { fieldsOf } from '../../../public/common/fields.js';

/** The node shows a failure's class and nothing else of it, so the class says what is wrong. */
export type FailureClass =
  'ValueError' | 'MemoryError' | 'ModelFileMissing' | 'ModelFileDamaged' | 'ModelSetupDamaged';

export class AdapterFailure extends Error {
  constructor(failureClass: FailureClass, cause?: unknown) {
    super(failureClass, { cause });
  }
}

export function failureClassOf(error: unknown): string {
  if (error instanceof AdapterFailure) return error.message;
  // A model that was stopped before its first word throws the reason of the signal that stopped it.
  return fieldsOf(error).name === 'TimeoutError' ? 'TimeoutError' : 'RuntimeError';
}
