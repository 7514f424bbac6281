import { type Refusal, refusal } from '../../common/refusal.js';

export const refused = (text: string, status = 409): Refusal =>
  refusal(status, `TELK_ORG_REKEY: ${text}`);
