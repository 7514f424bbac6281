import { type FileHandle, open } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname, resolve, sep } from 'node:path';
import { hasErrorCode } from '../common/files.js';
import { json, percentDecoded } from '../common/http.js';
import { mayAnswer, streamFile } from './file-answers.js';

const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['.html', 'text/html; charset=utf-8'],
  ['.css', 'text/css; charset=utf-8'],
  ['.mjs', 'text/javascript; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.svg', 'image/svg+xml'],
  ['.webp', 'image/webp'],
  ['.png', 'image/png'],
  ['.woff2', 'font/woff2'],
  ['.json', 'application/json'],
  ['.webmanifest', 'application/manifest+json'],
]);

const ALLOWED_PATH = /^\/[\w./-]+$/;

/** The page that the voice pages embed in a frame; no other page may be framed. */
const FRAMED_PAGE = '/vesk-original-wave.html';

const securityPolicy = (framedBy: "'none'" | "'self'"): string =>
  `default-src 'self'; base-uri 'none'; object-src 'none'; frame-ancestors ${framedBy}; ` +
  "connect-src 'self'; img-src 'self' data: blob:; media-src 'self' blob:; style-src 'self'; " +
  "script-src 'self'; frame-src 'self' blob:";

/** Serves the files of the public folder, and nothing outside it. */
export function createStaticFiles(publicFolder: string) {
  return async function serveStatic(response: ServerResponse, url: URL): Promise<void> {
    const path = url.pathname === '/' ? '/index.html' : percentDecoded(url.pathname);
    const file = resolve(publicFolder, `.${path}`);
    if (!ALLOWED_PATH.test(path) || path.includes('..') || !file.startsWith(publicFolder + sep)) {
      json(response, 403, { error: 'Invalid path' });
      return;
    }
    if (!(await mayAnswer(response))) return;
    let opened: FileHandle;
    try {
      opened = await open(file);
    } catch (error) {
      json(response, hasErrorCode(error, 'ENOENT') ? 404 : 500, { error: 'Not found' });
      return;
    }
    try {
      const details = await opened.stat();
      if (!details.isFile()) {
        json(response, 500, { error: 'Not found' });
        return;
      }
      response.writeHead(200, {
        'content-type': MEDIA_TYPES.get(extname(file)) ?? 'application/octet-stream',
        'content-length': details.size,
        'x-content-type-options': 'nosniff',
        'referrer-policy': 'no-referrer',
        'content-security-policy': securityPolicy(path === FRAMED_PAGE ? "'self'" : "'none'"),
        // The browser may keep the service worker, but asks at every load whether it has changed.
        // It keeps no other file.
        'cache-control': path === '/sw.js' ? 'no-cache' : 'no-store',
      });
      await streamFile(opened, response);
    } finally {
      await opened.close();
    }
  };
}
