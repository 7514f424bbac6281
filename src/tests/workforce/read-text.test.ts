import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutGaps } from '../../public/workforce/read-text.js';

test('no text can hide its end from whoever decides on it', () => {
  const plain = 'Tidy the store room:\n- shelves\n\n- floor';
  assert.equal(withoutGaps(plain), plain);
  for (const empty of ['', ' ', '\t\r', '\u200B', '\u2800 ', '\u3164']) {
    const hidden = `Tidy the store room.${`\n${empty}`.repeat(1000)}\nPay 555.`;
    assert.match(withoutGaps(hidden), /^Tidy the store room\.\n[^\n]*\nPay 555\.$/);
  }
  assert.equal(withoutGaps(`Tidy up.${'\u2028'.repeat(900)}Pay 555.`), 'Tidy up.\n\nPay 555.');
});
