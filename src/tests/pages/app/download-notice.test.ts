import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { createDownloadNotice } from '../../../public/app/download-notice.js';
import { withRelayNode } from '../../support/relay-node.js';
import { makeDevice, type Window } from '../support/page-device.js';

const NOWHERE = 'http://127.0.0.1:9';

/** What a page says while the node never answers. */
function saidInSilence(t: TestContext, { workspace }: Window): string | undefined {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let redrawn = 0;
  const read = createDownloadNotice(workspace, () => {
    redrawn += 1;
  });
  assert.equal(read(), null, 'most downloads end at once');
  t.mock.timers.tick(60_000);
  const notice = read();
  assert.equal(redrawn, notice ? 1 : 0);
  t.mock.timers.reset();
  return notice?.text;
}

test('a new device waits for its organization, and one that has it shows it whole under a new key', async (t) => {
  const [first, second] = [randomBytes(32), randomBytes(32)];
  const secretOf = (key: Buffer) => key.toString('base64url');
  await withRelayNode(
    () => first,
    async ({ address }) => {
      const device = makeDevice();
      const fresh = device.open(NOWHERE, { secret: secretOf(first) });
      assert.match(saidInSilence(t, fresh) ?? '', /still waiting for “Rowing club”/);
      const window = device.open(address, { secret: secretOf(first) });
      window.edit('trip', 'Trip');
      await window.sync.syncNow();
      assert.equal(saidInSilence(t, window), undefined);

      const renewed = device.open(NOWHERE, { secret: secretOf(second), keyEpoch: 2 });
      assert.equal(renewed.workspace().cursor, 0);
      assert.deepEqual(renewed.titles(), ['Trip']);
      assert.equal(saidInSilence(t, renewed), undefined);
    },
  );
});
