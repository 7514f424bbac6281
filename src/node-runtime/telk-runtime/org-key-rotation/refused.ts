import { type Refusal, refusal } from '../../common/refusal.js';

export const refused = (text: string, status = 409): Refusal =>
  refusal(status, `TELK_ORG_REKEY: ${text}`);

/** Works on one file of the data root. Whatever goes wrong there names it, as files' errors do. */
export async function workOn<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof Error && !('path' in error)) Object.assign(error, { path });
    throw error;
  }
}
