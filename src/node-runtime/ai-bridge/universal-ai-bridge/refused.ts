import type { RefusalCode } from '../../../public/common/refusal-codes.js';
import { type Refusal, refusal } from '../../common/refusal.js';

export const refused = (
  status: number,
  text: string,
  code: RefusalCode = 'AI_BRIDGE_DENIED',
): Refusal => refusal(status, `AI Bridge: ${text}`, code);
