// Calls the document store in this process as a page would over HTTP, so that the store stays the one
// authority on rights, names and versions.

import { Readable } from 'node:stream';
import type { ControlledDocumentEntry } from '../../../public/documents/document-entry.js';
import { refusal } from '../../common/refusal.js';
import type { DocumentStore } from '../../documents/document-store.js';

export function storeClient(
  store: Pick<DocumentStore, 'handle'>,
  organizationId: string,
  token: string,
) {
  async function exchange(
    path: string,
    upload?: { readonly headers: Readonly<Record<string, string>>; readonly bytes: Buffer },
  ): Promise<Buffer> {
    const request = Object.assign(Readable.from(upload ? [upload.bytes] : []), {
      method: upload ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${token}`, ...upload?.headers },
    });
    const answer = { status: 502, body: Buffer.alloc(0) };
    const isHandled = await store.handle(
      request,
      {
        writeHead: (status) => (answer.status = status),
        end: (body) => (answer.body = Buffer.from(body)),
      },
      new URL(`http://node/api/organizations/${organizationId}/documents${path}`),
    );
    if (!isHandled || answer.status >= 300) {
      throw refusal(answer.status, 'Trusted document store rejected action');
    }
    return answer.body;
  }

  return {
    async list(): Promise<readonly ControlledDocumentEntry[]> {
      const text = (await exchange('')).toString('utf8');
      return (JSON.parse(text) as { readonly documents: ControlledDocumentEntry[] }).documents;
    },
    async upload(headers: Readonly<Record<string, string>>, bytes: Buffer) {
      const text = (await exchange('', { headers, bytes })).toString('utf8');
      return (JSON.parse(text) as { readonly document: ControlledDocumentEntry }).document;
    },
    download: ({ id }: ControlledDocumentEntry): Promise<Buffer> => exchange(`/${id}`),
  };
}

export type StoreClient = ReturnType<typeof storeClient>;
