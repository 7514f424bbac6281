import { is } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import { looksLikeCredential } from '../../../public/workforce/read-text.js';
import { isProtectedData, normalizeDataClass } from './data-classes.js';

const LONGEST_CONTENT = 12_000;

/** Whether a record's values may enter a model's evidence. Its review state is the caller's to check. */
export function redactForAIEvidence(values: unknown): boolean {
  if (!is.fields(values)) return false;
  const dataClass = normalizeDataClass(values.dataClassification || values.classification);
  // Most records carry no class, so those are judged by their content.
  if (dataClass !== 'unclassified' && isProtectedData(dataClass)) return false;
  const content = textOf(values.content);
  return content.length <= LONGEST_CONTENT && !looksLikeCredential(content);
}
