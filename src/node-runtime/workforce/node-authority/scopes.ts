// What an AI employee can be permitted, and which kind of job needs which permission.

import { is } from '../../../public/common/shapes.js';
import { refusal } from '../../common/refusal.js';

export const SCOPES = Object.freeze([
  'ai.reason',
  'tests.fixed',
  'document.draft',
  'document.verify',
  'sheet.audit',
  'sheet.verify',
  'calendar.draft',
  'calendar.confirm',
  'ai.bridge.delegate',
] as const);
export type Scope = (typeof SCOPES)[number];
export const isScope = is.oneOf(...SCOPES);

export const SCOPE_OF_MODE = {
  reason: 'ai.reason',
  'fixed-test-and-reason': 'tests.fixed',
  'document-draft': 'document.draft',
  'document-verify': 'document.verify',
  'sheet-audit': 'sheet.audit',
  'sheet-peer-verify': 'sheet.verify',
  'calendar-draft': 'calendar.draft',
  'calendar-confirm': 'calendar.confirm',
} as const satisfies Readonly<Record<string, Scope>>;
export type JobMode = keyof typeof SCOPE_OF_MODE;
export const isJobMode = (value: unknown): value is JobMode =>
  typeof value === 'string' && Object.hasOwn(SCOPE_OF_MODE, value);

/** A scope, what it also needs, and the refusal. The first broken rule decides. */
const DEPENDENCIES: readonly (readonly [Scope, readonly Scope[], string])[] = [
  [
    'ai.bridge.delegate',
    ['ai.reason'],
    'Delegated external model inference requires separate owner-approved ai.reason and ai.bridge.delegate',
  ],
  ['tests.fixed', ['ai.reason'], 'Fixed tests require an enrolled reasoning node'],
  ['sheet.audit', ['ai.reason'], 'Sheet audit requires an explicitly enrolled reasoning node'],
  [
    'sheet.verify',
    ['ai.reason'],
    'Independent sheet verification requires owner-granted reasoning and sheet.verify',
  ],
  [
    'calendar.draft',
    ['ai.reason'],
    'Calendar draft requires explicit owner-enrolled reasoning node',
  ],
  [
    'calendar.confirm',
    ['calendar.draft', 'ai.reason'],
    'Calendar confirmation requires separate draft and reasoning permissions',
  ],
];

export function requireDependencies(scopes: readonly Scope[]): void {
  for (const [scope, needed, message] of DEPENDENCIES) {
    if (scopes.includes(scope) && !needed.every((other) => scopes.includes(other))) {
      throw refusal(400, message);
    }
  }
}
