import { refusalsOf } from '../../common/refusal.js';

export const refused = refusalsOf('AI Bridge', 'AI_BRIDGE_DENIED');
