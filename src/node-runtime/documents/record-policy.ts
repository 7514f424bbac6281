// Which documents may be kept under the key that every member of an organization holds.

import { CLASSIFICATIONS } from '../../public/vault/record-rules.js';
import { refusal } from '../common/refusal.js';

/**
 * Classes of data that only some members may read, and that a key which all members share can't
 * protect.
 */
export const PROTECTED_CLASSES: readonly string[] = CLASSIFICATIONS;

/** The class of a document for the shared store; only what is declared "general" belongs there. */
export function requireSharedSafeClassification(declared: unknown): 'general' {
  const classification = typeof declared === 'string' ? declared.trim().toLowerCase() : '';
  if (classification === 'general') return classification;
  if (!PROTECTED_CLASSES.includes(classification)) {
    throw refusal(400, 'Unknown document security classification');
  }
  throw refusal(
    403,
    'Restricted content must use Protected Records; a shared organization key cannot enforce per-person access',
  );
}
