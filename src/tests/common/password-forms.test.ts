import assert from 'node:assert/strict';
import { test } from 'node:test';
import { passwordForms, tryPasswordForms } from '../../public/common/password-forms.js';

test('a password opens the account from every keyboard, and costs one try where that is enough', async () => {
  // "Tết ở nhà bà ngoại, Ế ặ": as phones and Macs write it, as Windows does, and all taken apart.
  const phone = 'T\u1ebft \u1edf nh\u00e0 b\u00e0 ngo\u1ea1i, \u1ebe \u1eb7';
  const windows =
    'T\u00ea\u0301t \u01a1\u0309 nha\u0300 ba\u0300 ngoa\u0323i, \u00ca\u0301 \u0103\u0323';
  const apart = phone.normalize('NFD');
  for (const stored of [phone, windows, apart]) {
    for (const typed of [phone, windows, apart]) {
      const enter = async (form: string) => {
        if (form !== stored) throw new Error('refused');
        return 'in';
      };
      assert.equal(await tryPasswordForms(typed, enter, () => true), 'in');
    }
  }
  assert.equal(passwordForms('correct horse battery').length, 1);

  const tried: string[] = [];
  const offline = async (form: string) => {
    tried.push(form);
    throw new Error('No connection');
  };
  await assert.rejects(
    tryPasswordForms(phone, offline, () => false),
    /No connection/,
  );
  assert.deepEqual(tried, [phone]);
});
