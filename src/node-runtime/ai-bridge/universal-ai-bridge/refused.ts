import { type Refusal, refusal } from '../../common/refusal.js';

export const refused = (status: number, text: string, code = 'AI_BRIDGE_DENIED'): Refusal =>
  refusal(status, `AI Bridge: ${text}`, code);
