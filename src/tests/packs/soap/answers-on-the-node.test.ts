import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SAFE_TEXT } from '../../../node-runtime/packs/soap/fernwick-safety-guard.js';
import { enterOrganizations } from '../../support/installation.js';
import { answering, startModelService } from '../../support/model-service.js';
import { startWorkforceNode } from '../../support/workforce.js';

test('a model service’s answer to the soap client is guarded, and a half-configured client is reported', async (t) => {
  const service = await startModelService(t);
  service.behaviour = answering('It is IFRA certified and cleared for sale.');
  const node = await startWorkforceNode(t, service.environment);
  const errors = t.mock.method(console, 'error', () => undefined);
  const ask = async () => (await node.execute({ question: 'Is the soap certified?' })).response;

  await enterOrganizations(t, node, { soapClient: { id: node.organizationId } });
  const [report] = errors.mock.calls.map(({ arguments: [text] }) => String(text));
  assert.match(report ?? '', /^organizations\.json: soapClient lacks its id or its name/);
  assert.match(await ask(), /cleared for sale/);

  const soapClient = { id: node.organizationId, name: 'Rowing club' };
  await enterOrganizations(t, node, { soapClient });
  assert.equal(errors.mock.callCount(), 1);
  assert.equal(await ask(), SAFE_TEXT);
});
