// How other pages store a work item, a template or a legal source as a controlled draft. These say
// nothing themselves: their callers show the failure or the success.

import { isSha256Hex } from '../../common/identifiers.js';
import { is } from '../../common/shapes.js';
import { cutText, textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { CLASSIFICATIONS } from '../../vault/record-rules.js';
import type { RecordType } from '../document-entry.js';
import { type LegalSource, mayUseLegalSources, ORIGINAL_EXTENSIONS } from '../legal-source.js';
import type { DocumentControlOptions } from './options.js';
import type { Transfers } from './transfers.js';

type SavedRecord = Pick<MaterializedRecord, 'id' | 'values'>;

const WorkType = is.oneOf('project', 'task', 'note', 'event', 'decision', 'form', 'ai-worklog');

const namePart = (text: unknown): string =>
  textOf(text)
    .replace(/[^\w-]/g, '-')
    .slice(0, 50) || 'record';

const isRestricted = ({ classification }: LegalSource): boolean =>
  CLASSIFICATIONS.some((restricted) => restricted === classification.toLowerCase());

export function createSavers(
  { workspace, account }: DocumentControlOptions,
  { sendEncrypted }: Transfers,
) {
  const now = (): string => new Date().toISOString();
  const isForeign = (scope: unknown): boolean => Boolean(scope) && scope !== workspace()?.id;

  const sendSnapshot = (name: string, snapshot: object, recordType: RecordType, recordId = '') =>
    sendEncrypted({
      name: `${name}.json`,
      mime: 'application/json',
      bytes: new TextEncoder().encode(JSON.stringify(snapshot, null, 2)),
      recordType,
      recordId,
    });

  async function saveRecord(type: string, { id, values }: SavedRecord) {
    if (!id || !WorkType(type)) throw new Error('Select a supported saved work item');
    const title = cutText(textOf(values.title) || textOf(values.employeeName) || type, 85);
    const snapshot = {
      schema: 'wovent.saved-work-record.v1',
      organizationId: workspace()?.id,
      sourceType: type,
      sourceId: id,
      capturedAt: now(),
      title,
      content: values,
      note: 'Encrypted organization-wide shared-library snapshot; not per-person protected.',
    };
    return sendSnapshot(`Wovent-${namePart(type)}-${namePart(title)}`, snapshot, type, id);
  }

  async function saveCustomTemplate({ id, values }: SavedRecord) {
    if (!workspace() || !id || isForeign(values.scopeOrganizationId)) {
      throw new Error('Template source belongs to a different organization');
    }
    const snapshot = {
      schema: 'wovent.organization-template-draft.v1',
      organizationId: workspace()?.id,
      sourceTemplateId: id,
      title: values.title,
      category: values.category,
      content: values.body,
      reviewState: 'draft',
      savedAt: now(),
    };
    return sendSnapshot(`Wovent-Template-${namePart(values.title)}`, snapshot, 'template', id);
  }

  async function saveTemplateSource(source: LegalSource) {
    if (!mayUseLegalSources(account(), workspace()))
      throw new Error('Only KRT owner/admin may import corporate historical source');
    if (isForeign(source.orgId)) throw new Error('Foreign template scope');
    if (!isSha256Hex(source.id) || !source.body) throw new Error('Invalid original source');
    if (isRestricted(source)) {
      throw new Error(
        'Restricted corporate source must use per-person Protected Records, not organization-shared document keys',
      );
    }
    const snapshot = {
      schema: 'wovent.corporate-legal-source-draft.v1',
      sourceId: source.id,
      sourceSha256: source.sha256,
      relativePath: source.relativePath,
      historicalOwner: source.originalOwner,
      classification: source.classification,
      reviewState: 'draft-needs-qualified-human-review',
      capturedAt: now(),
      body: source.body,
    };
    return sendSnapshot(`KRT-Legal-${namePart(source.title)}`, snapshot, 'template');
  }

  async function saveBinaryTemplateSource(source: LegalSource, bytes: Uint8Array<ArrayBuffer>) {
    if (!mayUseLegalSources(account(), workspace()))
      throw new Error('KRT owner/admin authorization required');
    if (isForeign(source.orgId)) throw new Error('Foreign corporate source');
    if (isRestricted(source)) {
      throw new Error(
        'Restricted source requires Protected Records rather than shared organization library',
      );
    }
    if (!isSha256Hex(source.id) || bytes.length === 0) throw new Error('Invalid source document');
    const extension = ORIGINAL_EXTENSIONS.get(source.mime);
    if (!extension)
      throw new Error('Only PDF/Word originals can use binary controlled source import');
    const name = `KRT-Original-${namePart(source.title)}.${extension}`;
    return sendEncrypted({ name, mime: source.mime, bytes, recordType: 'template' });
  }

  return { saveRecord, saveCustomTemplate, saveTemplateSource, saveBinaryTemplateSource };
}
