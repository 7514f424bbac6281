// The controlled answer. Answers are cut at 2200 characters, and this one must keep its last line.

import { deepFreeze } from '../../../../public/common/frozen.js';
import { cutText, oneLine } from '../../../../public/common/text.js';
import {
  OIL_GRAMS_PER_BATCH,
  SCENT_GRAMS_PER_BATCH,
} from '../../../../public/packs/soap/soap-formula/company-limits.js';
import { type Environment, readSetting, type SettingName } from '../../../common/settings.js';

const LONGEST_COUNTS = 140;

const batchOf = (size: number) => ({
  oilGrams: size * OIL_GRAMS_PER_BATCH,
  maxScentGrams: size * SCENT_GRAMS_PER_BATCH,
});

export const VERIFIED_BATCH_STANDARD = deepFreeze({
  single: batchOf(1),
  double: batchOf(2),
  triple: batchOf(3),
});

const grams = (amount: number): string => `${amount.toLocaleString('en')} g`;

const batchSizes = Object.entries(VERIFIED_BATCH_STANDARD).map(
  ([size, { oilGrams, maxScentGrams }]) =>
    `${size}, ${grams(oilGrams)} of oils, at most ${grams(maxScentGrams)}`,
);

/** The text with the counts that the client has supplied. */
export function safeText(environment?: Environment): string {
  const counts = (name: SettingName & `FERNWICK_${string}`): string =>
    cutText(oneLine(readSetting(name, environment)), LONGEST_COUNTS) || 'no counts are recorded';
  const batch = grams(OIL_GRAMS_PER_BATCH);
  return [
    'FERNWICK — VERIFIED COMPANY RULES / SOURCE-EVIDENCE HOLD',
    `Fernwick is a soap and cosmetics business. Its standard batch is ${batch} of oil phase, not ${batch} of finished cured soap.`,
    `Total scent, every fragrance and essential oil included: ${batchSizes.join('; ')}.`,
    `Inventory: ${counts('FERNWICK_INVENTORY_COUNTS')}. Bottle quantities and lots are not recorded; the supplier's catalogue is a purchasing reference, not stock.`,
    `Supplier documents: ${counts('FERNWICK_DOCUMENT_COUNTS')}. Obtaining them is not lot verification, approval or product certification.`,
    `Formulations: ${counts('FERNWICK_FORMULATION_COUNTS')}. Every component-to-bottle match is unverified; some earlier product names were illustrative only.`,
    `Earlier scent lab: ${counts('FERNWICK_SCENT_LAB_COUNTS')}. Nothing was cleared for production; a similar name is no proof of identity.`,
    'HOLD: no employee or AI may claim verified documents, passed cure and batch tests, or clearance to manufacture or sell until these are recorded: supplier and lot documents, IFRA category and allergen limits, a human-reviewed finished mass, Canadian cosmetic labels, manufacturing evidence and an authorized human release.',
    "A mixture's IFRA certificate must match the exact supplier product and its intended use. Single essential oils need their own restriction and allergen documents. Our mass limits never override a lower supplier or regulatory limit.",
    "This is a controlled source-evidence answer, not a batch release, a manufacturer's approval, a legal filing or proof that the AI passed a competency assessment.",
  ].join('\n\n');
}

export const SAFE_TEXT = safeText();
