// An organization's logo: its owners and admins upload it, and only its members can fetch it.

import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { fieldsOf, textOrEmpty } from '../../public/common/fields.js';
import { hasJpegSignature, hasPngSignature } from '../../public/common/file-signatures.js';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import { sha256Hex } from '../common/digests.js';
import { readJsonFile, removeFile, replaceFile } from '../common/files.js';
import { type Answering, readBody } from '../common/http.js';
import { refusal } from '../common/refusal.js';
import { isoTime } from '../common/time.js';
import { guard, type Route, route } from '../http/route.js';
import type { AuthService } from './auth-service.js';

/**
 * Counts the decoded bytes. In base64 an image of 2,000,000 bytes takes 2,666,668 characters, so
 * the stored file is about a third larger than this.
 */
export const MAX_LOGO = 2_000_000;
const FOLDER = 'organization-logos-v1';
const MANAGERS_ONLY = 'Only an organization owner or administrator can manage its logo';

/** The accepted media types, each with whether bytes are what the type says. */
const FORMATS: ReadonlyMap<unknown, (bytes: Buffer) => boolean> = new Map([
  ['image/png', (bytes) => bytes.length > 8 && hasPngSignature(bytes)],
  ['image/jpeg', (bytes) => bytes.length > 4 && hasJpegSignature(bytes)],
  [
    'image/webp',
    (bytes) =>
      bytes.length > 12 &&
      bytes.toString('latin1', 0, 4) === 'RIFF' &&
      bytes.toString('latin1', 8, 12) === 'WEBP',
  ],
]);

/**
 * The image and what describes it share one file, so they are replaced together. The digest is of
 * the decoded bytes, not of the base64 text.
 */
interface OrganizationLogoRecord {
  readonly schema: 'wovent.organization-logo.v1';
  readonly orgId: string;
  readonly mime: string;
  readonly sha256: string;
  readonly imageBase64: string;
  readonly updatedAt: string;
  readonly updatedBy: string;
}

function answer(response: Answering, status: number, value: object): void {
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' });
  response.end(JSON.stringify(value));
}

/** The logo that a record holds, if the record is whole and belongs to the organization. */
function logoOf(record: unknown, organizationId: string) {
  const { orgId, mime, sha256, imageBase64 } = fieldsOf(record);
  // Damaged base64 doesn't throw here: Node skips characters that it can't decode. Only the checks
  // below notice that something is missing.
  const image = Buffer.from(textOrEmpty(imageBase64), 'base64');
  // The orgId check refuses a record that lies under another organization's file name. A type that
  // isn't in FORMATS yields undefined and so fails as well, and the digest is computed only once
  // the cheaper checks have passed.
  const sound =
    orgId === organizationId &&
    FORMATS.get(mime)?.(image) &&
    image.length <= MAX_LOGO &&
    sha256Hex(image) === sha256;
  if (!sound) throw refusal(500, 'Organization branding integrity check failed');
  // The cast holds because FORMATS has only text keys, and a type that isn't among them was
  // refused above.
  return { mime: mime as string, image };
}

async function uploadedLogo(request: IncomingMessage) {
  // Parameters and case don't matter: "Image/PNG; q=1" becomes "image/png". A missing header
  // becomes empty text, which is no key of FORMATS and ends in the 415 below.
  const mime = (request.headers['content-type'] ?? '').split(';', 1)[0]?.trim().toLowerCase() ?? '';
  const hasFormat = FORMATS.get(mime);
  if (!hasFormat) throw refusal(415, 'Upload a PNG, JPEG or WebP logo only');
  // The type is checked before the body is read, so an unsupported one is refused without taking
  // in the image. The signature has to wait until the bytes are there.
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
  // Has to come before writeHead: it throws on a record that isn't sound, and a refusal can't set
  // the status any more once the headers are out.
  const { mime, image } = logoOf(record, organizationId);
  // The bytes were uploaded by a user, so nosniff holds browsers to the checked type. With
  // no-store, no cache keeps a logo that may since have been replaced or that its viewer may no
  // longer fetch.
  response.writeHead(200, {
    'content-type': mime,
    'content-length': image.length,
    'cache-control': 'private, no-store',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
  });
  response.end(image);
}

export function createOrgLogoStore({
  root,
  principal,
  now = Date.now,
}: {
  readonly root: string;
  readonly principal: AuthService['authorizePrivateVault'];
  readonly now?: () => number;
}) {
  // The id goes into the file name as it is, so callers must pass one whose form has been checked.
  // The routes below do that with their uuid pattern.
  const pathOf = (organizationId: string): string => join(root, FOLDER, `${organizationId}.json`);

  return {
    send: (response: Answering, organizationId: string) =>
      sendLogo(response, pathOf(organizationId), organizationId),

    // Doesn't look at the caller's role itself, unlike upload; it relies on the administrator
    // guard of its route.
    async remove(organizationId: string) {
      await removeFile(pathOf(organizationId));
      return { ok: true };
    },

    async upload(request: IncomingMessage, organizationId: string) {
      const { mime, image } = await uploadedLogo(request);
      // The member may have lost the right to do this during a long upload.
      const { userId, organizationRole } = await principal(request, organizationId);
      // Uses the role as it is after the body has arrived. Whoever was demoted in the meantime is
      // refused here, before anything is written, and the former logo stays.
      if (!OWNERS_AND_ADMINS.includes(organizationRole)) throw refusal(403, MANAGERS_ONLY);
      const record: OrganizationLogoRecord = {
        schema: 'wovent.organization-logo.v1',
        orgId: organizationId,
        mime,
        sha256: sha256Hex(image),
        imageBase64: image.toString('base64'),
        updatedAt: isoTime(now()),
        updatedBy: userId,
      };
      await replaceFile(pathOf(organizationId), JSON.stringify(record));
      return { ok: true, mime, sha256: record.sha256 };
    },
  };
}

/**
 * Both routes have the same path, and their order matters: the first passes on what isn't GET,
 * while the second refuses methods other than its own and would turn GET away if it came first.
 */
export const createLogoRoutes = (
  logos: ReturnType<typeof createOrgLogoStore>,
): readonly Route[] => [
  route({
    path: '/api/orgs/{organizationId:uuid}/logo',
    methods: ['GET'],
    otherMethods: 'pass',
    guards: [guard.organizationMember],
    serve: ({ response, ids }) => logos.send(response, ids.organizationId),
  }),
  route({
    path: '/api/orgs/{organizationId:uuid}/logo',
    methods: ['POST', 'DELETE'],
    otherMethods: { refuse: 'Unsupported organization logo operation' },
    guards: [guard.organizationMember, guard.method, guard.administrator(MANAGERS_ONLY)],
    // The method guard lets only POST and DELETE through, so whatever isn't POST is a removal.
    // Both return a plain result that is answered here, whereas send writes its response itself.
    async serve({ request, response, ids: { organizationId } }) {
      const result =
        request.method === 'POST'
          ? await logos.upload(request, organizationId)
          : await logos.remove(organizationId);
      answer(response, 200, result);
    },
  }),
];
