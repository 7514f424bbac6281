import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  invitationQRPayload,
  parseWoventInvitation,
} from '../../public/accounts/wovent-invitation.js';

const CODE = `WVN-${'aZ0_-'.repeat(8)}abc`;
const OTHER = `WVN-${'b'.repeat(43)}`;
const ORIGIN = 'https://wovent.example';

test('an invitation is read from a code, its text form and a link to the trusted service', () => {
  for (const [text, expected, trustedOrigin] of [
    [CODE, CODE],
    [`\n ${CODE}\r\n`, CODE],
    [`WOVENT-INVITE:${CODE}`, CODE],
    [`WOVENT-INVITE: ${CODE}`, null],
    [`${CODE}x`, null],
    [CODE.slice(0, -1), null],
    [CODE.toLowerCase(), null],
    [`${CODE.slice(0, -1)}+`, null],
    [undefined, null],
    [`${ORIGIN}/#invite=${CODE}`, CODE],
    [`${ORIGIN}/#invite=${CODE}`, CODE, ORIGIN],
    [`${ORIGIN}/#invite=${CODE}&invite=x`, CODE],
    [`${ORIGIN}/#invite=x&invite=${CODE}`, null],
    [`${ORIGIN}/#invite=${CODE}&name=x`, null],
    [`${ORIGIN}/?a=1#invite=${CODE}`, null],
    [`https://ada@wovent.example/#invite=${CODE}`, null],
    [`http://wovent.example/#invite=${CODE}`, null],
    [`${ORIGIN}:8443/#invite=${CODE}`, null, ORIGIN],
    [`${ORIGIN}/#invite=${CODE}`, null, 'http://127.0.0.1:4177'],
    [`${ORIGIN}/#invite=${CODE}`, null, 'null'],
  ] as const) {
    assert.equal(parseWoventInvitation(text, trustedOrigin), expected, `${text} ${trustedOrigin}`);
  }
});

test('a QR link is made for a shared HTTPS service only', () => {
  const link = invitationQRPayload(OTHER, ORIGIN);
  assert.equal(link, `${ORIGIN}/#invite=${OTHER}`);
  assert.equal(parseWoventInvitation(link, ORIGIN), OTHER);
  for (const [code, origin, message] of [
    [`${CODE}x`, ORIGIN, /did not issue/],
    [CODE, 'wovent.example', /not configured/],
    [CODE, 'http://127.0.0.1:4177', /trusted shared HTTPS/],
    [CODE, `${ORIGIN}/node`, /trusted shared HTTPS/],
  ] as const) {
    assert.throws(() => invitationQRPayload(code, origin), message);
  }
});
