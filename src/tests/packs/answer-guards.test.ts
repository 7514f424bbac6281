// What the guards of single organizations do to work that goes on to another AI employee.

import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { SAFE_TEXT } from '../../node-runtime/packs/soap/fernwick-safety-guard.js';
import { draftNote } from '../../node-runtime/workforce/local-adapter/answer-notes.js';
import { draftToReview } from '../../node-runtime/workforce/task-text.js';
import { taughtText } from '../../node-runtime/workforce/taught-text.js';
import { GUARD_TEXTS } from '../../public/packs/scouts/policy-summaries.js';
import { NO_MODEL } from '../../public/workforce/work-text.js';
import { openWorkforce } from '../support/workforce.js';

const PARTY = 'Look over the plan for the party';
const REVIEW = 'Nobody pays for the music yet.';
const AGES = `${GUARD_TEXTS.heading}\n\n${GUARD_TEXTS.ages}`;

async function openReviews(t: TestContext) {
  const club = await openWorkforce(t);
  const { employeeId, organizationId: orgId, requester, asFeature, model } = club;
  model.answer = () => ({ answer: REVIEW });
  async function review(
    organization: 'soapClient' | 'scoutGroup',
    description: string,
    draft: string,
  ): Promise<string> {
    const executor = club.makeExecutor({ features: { [organization]: asFeature } });
    const assignmentId = await club.assign(employeeId, description);
    const reviewContext = draftToReview(draft);
    const task = { orgId, employeeId, assignmentId, requester, reviewContext };
    const { response, repeatsDraft } = await executor.executeApproved(task);
    assert.equal(repeatsDraft, false);
    return response;
  }
  return { model, review };
}

test('a review is withheld only for its subject, and a draft that was withheld can be reviewed', async (t) => {
  const { review } = await openReviews(t);
  assert.equal(await review('soapClient', PARTY, 'Ask who brings music.'), REVIEW);
  assert.equal(await review('soapClient', PARTY, 'Give everybody a soap.'), SAFE_TEXT);
  assert.equal(await review('soapClient', 'Look over the new soap', SAFE_TEXT), SAFE_TEXT);
  assert.equal(await review('scoutGroup', 'Look over our age groups', AGES), AGES);
});

test('an assignment whose subject stands in its title alone is guarded as well', async (t) => {
  const { employeeId, organizationId: orgId, requester, ...club } = await openWorkforce(t);
  club.model.answer = () => ({ answer: 'Our soap heals dry skin.' });
  const answerTo = async (organization: 'soapClient' | 'scoutGroup', title: string) => {
    const executor = club.makeExecutor({ features: { [organization]: club.asFeature } });
    const assignmentId = await club.assign(employeeId, 'Friendly, half a page.', { title });
    const task = { orgId, employeeId, assignmentId, requester };
    return (await executor.executeApproved(task)).response;
  };
  assert.equal(await answerTo('soapClient', 'Poster for our lavender soap'), SAFE_TEXT);
  assert.equal(await answerTo('scoutGroup', 'Our age groups'), AGES);
});

test('the scout group’s notice is no repetition, and an answer that it shortens ends with a mark', async (t) => {
  const { model, review } = await openReviews(t);
  const draft = `${GUARD_TEXTS.notice}Ask a band.`;
  assert.equal(await review('scoutGroup', PARTY, draft), GUARD_TEXTS.notice + REVIEW);
  const steps = Array.from({ length: 120 }, (_, place) => `Step ${place} is done.`);
  model.answer = () => ({ answer: steps.join(' ') });
  assert.match(await review('scoutGroup', PARTY, draft), /Step \d+ is done\. …$/);
});

test('what the scout group’s employees say of their own answers is taught to nobody', () => {
  for (const note of [NO_MODEL, draftNote(false, ['Boat care'])]) {
    const work = `${GUARD_TEXTS.notice}${note}\n\nRinse the boats.`;
    assert.equal(taughtText(work), 'Rinse the boats.');
  }
});
