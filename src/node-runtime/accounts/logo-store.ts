// An organization's logo: its owners and admins upload it, and only its members can fetch it.

import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { fieldsOf } from '../../public/common/fields.js';
import { isUuid } from '../../public/common/identifiers.js';
import { sha256Hex } from '../common/digests.js';
import { readJsonFile, removeFile, replaceFile } from '../common/files.js';
import { type Answering, type RouteFamily, readBody } from '../common/http.js';
import { refusal } from '../common/refusal.js';
import type { VaultPrincipal } from './auth-service/principals.js';
import { MANAGERS } from './auth-service/sessions.js';
import type { AuthService } from './auth-service.js';

export const MAX_LOGO = 2_000_000;
const FOLDER = 'organization-logos-v1';
const PATH = /^\/api\/orgs\/([^/]+)\/logo$/;

/** The accepted media types, each with whether bytes are what the type says. */
const FORMATS: ReadonlyMap<unknown, (bytes: Buffer) => boolean> = new Map([
  ['image/png', (bytes) => bytes.length > 8 && bytes.toString('hex', 0, 8) === '89504e470d0a1a0a'],
  ['image/jpeg', (bytes) => bytes.length > 4 && bytes.toString('hex', 0, 3) === 'ffd8ff'],
  [
    'image/webp',
    (bytes) =>
      bytes.length > 12 &&
      bytes.toString('latin1', 0, 4) === 'RIFF' &&
      bytes.toString('latin1', 8, 12) === 'WEBP',
  ],
]);

interface OrganizationLogoRecord {
  readonly schema: 'wovent.organization-logo.v1';
  readonly orgId: string;
  readonly mime: string;
  readonly sha256: string;
  readonly imageBase64: string;
  readonly updatedAt: string;
  readonly updatedBy: string;
}

interface Logo {
  readonly mime: string;
  readonly image: Buffer;
}

function answer(response: Answering, status: number, value: object): void {
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' });
  response.end(JSON.stringify(value));
}

/** The logo that a record holds, if the record is whole and belongs to the organization. */
function logoOf(record: unknown, organizationId: string): Logo {
  const { orgId, mime, sha256, imageBase64 } = fieldsOf(record);
  const image = Buffer.from(typeof imageBase64 === 'string' ? imageBase64 : '', 'base64');
  const sound =
    orgId === organizationId &&
    FORMATS.get(mime)?.(image) &&
    image.length <= MAX_LOGO &&
    sha256Hex(image) === sha256;
  if (!sound) throw refusal(500, 'Organization branding integrity check failed');
  return { mime: mime as string, image };
}

async function uploadedLogo(request: IncomingMessage): Promise<Logo> {
  const mime = (request.headers['content-type'] ?? '').split(';', 1)[0]?.trim().toLowerCase() ?? '';
  const hasFormat = FORMATS.get(mime);
  if (!hasFormat) throw refusal(415, 'Upload a PNG, JPEG or WebP logo only');
  const image = await readBody(request, MAX_LOGO, 'Image exceeds 2 MB limit');
  if (!hasFormat(image)) throw refusal(415, 'Image file signature does not match its type');
  return { mime, image };
}

async function sendLogo(response: Answering, path: string, organizationId: string) {
  const record = await readJsonFile(path);
  if (record === null) {
    // Most organizations have no logo and every page asks for it, so this is nothing to log.
    answer(response, 404, { error: 'Organization logo not uploaded' });
    return;
  }
  const { mime, image } = logoOf(record, organizationId);
  response.writeHead(200, {
    'content-type': mime,
    'content-length': image.length,
    'cache-control': 'private, no-store',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
  });
  response.end(image);
}

function requireManager(member: VaultPrincipal): VaultPrincipal {
  if (!MANAGERS.includes(member.organizationRole)) {
    throw refusal(403, 'Only an organization owner or administrator can manage its logo');
  }
  return member;
}

export function createOrgLogoStore({
  root,
  principal,
  now = Date.now,
}: {
  readonly root: string;
  readonly principal: AuthService['authorizePrivateVault'];
  readonly now?: () => number;
}): { readonly handle: RouteFamily } {
  async function serve(
    request: IncomingMessage,
    response: Answering,
    organizationId: string,
  ): Promise<void> {
    const member = await principal(request, organizationId);
    const path = join(root, FOLDER, `${organizationId}.json`);
    const { method } = request;
    if (method === 'GET') {
      await sendLogo(response, path, organizationId);
      return;
    }
    if (method !== 'POST' && method !== 'DELETE') {
      answer(response, 405, { error: 'Unsupported organization logo operation' });
      return;
    }
    requireManager(member);
    if (method === 'DELETE') {
      await removeFile(path);
      answer(response, 200, { ok: true });
      return;
    }
    const { mime, image } = await uploadedLogo(request);
    // A long upload may outlast the right to make it.
    const { userId } = requireManager(await principal(request, organizationId));
    const record: OrganizationLogoRecord = {
      schema: 'wovent.organization-logo.v1',
      orgId: organizationId,
      mime,
      sha256: sha256Hex(image),
      imageBase64: image.toString('base64'),
      updatedAt: new Date(now()).toISOString(),
      updatedBy: userId,
    };
    await replaceFile(path, JSON.stringify(record));
    answer(response, 200, { ok: true, mime, sha256: record.sha256 });
  }

  return {
    async handle(request, response, url) {
      const organizationId = PATH.exec(url.pathname)?.[1];
      if (!isUuid(organizationId)) return false;
      await serve(request, response, organizationId);
      return true;
    },
  };
}
