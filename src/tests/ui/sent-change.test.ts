import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LocalWorkspace } from '../../public/ui/page.js';
import { isSentAnyway } from '../../public/ui/sent-change.js';

test('a change that is held back, or was made elsewhere, doesn’t count as sent', async () => {
  const choir = { id: 'choir' } as LocalWorkspace;
  const held = { id: 'club', keyEpochQuarantine: { edits: [{}] } } as unknown as LocalWorkspace;
  const ask = (changed: LocalWorkspace, active: LocalWorkspace, catchesUp = true) =>
    isSentAnyway(changed, { workspace: () => active, catchUp: async () => catchesUp });
  assert.equal(await ask(choir, choir), true);
  assert.equal(await ask(choir, choir, false), false);
  assert.equal(await ask(choir, held), false);
  assert.equal(await ask(held, held), false);
});
