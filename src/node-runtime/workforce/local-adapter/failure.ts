/** The node shows a failure's class and nothing else of it, so the class says what is wrong. */
export type FailureClass =
  'ValueError' | 'MemoryError' | 'ModelFileMissing' | 'ModelFileDamaged' | 'ModelSetupDamaged';

export class AdapterFailure extends Error {
  constructor(failureClass: FailureClass, cause?: unknown) {
    super(failureClass, { cause });
  }
}
