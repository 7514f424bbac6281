// What is quoted of a lesson that is too long to be read at a glance

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerWithModel } from '../../node-runtime/workforce/local-adapter/model-answer.js';
import { answerByQuoting } from '../../node-runtime/workforce/local-adapter/quoted-answer.js';
import { withDraft } from '../../node-runtime/workforce/task-text.js';
import { modelSaying } from '../support/saying-model.js';
import { requestAbout } from '../support/taught-sources.js';

const answerTo = (question: string, lesson: string): string =>
  answerByQuoting(requestAbout({ House: lesson }, question)).answer;

test('a quote keeps what its meaning depends on, wherever it stands in a lesson', () => {
  const steps = '1. Count the float.\n2. Lock the safe.';
  const cases = [
    ['Ibuprofen is fine for Tilda. At most twice a day.', 'Is ibuprofen fine for Tilda?'],
    ['The pool is closed. It opens again in autumn.', 'What opens in autumn?'],
    ['Never accept:\n\n- Plants.\n- Seed packets.', 'Seed packets?'],
    ['Never do this:\nSmoke.\nPark vans inside.', 'Can vans park?'],
    ['Forbidden\n\nChocolate, grapes', 'Grapes and chocolate?'],
    ['Can I bring my dog?\nNo.', 'Can I bring my dog?'],
    ['We do not\ndeliver gravel.', 'Deliver gravel?'],
    ['We do not\ndeliver gravel.\nThe yard opens at nine.', 'When does the yard open?'],
    ['The yard opens at nine.\nDogs may come\nwhen it is closed.', 'When does the yard open?'],
    [steps, 'Who locks the safe?'],
  ] as const;
  for (const [lesson, question] of cases) {
    for (let before = 0; before <= 20; before += 1) {
      for (const other of ['Nobody asks for that. ', 'Nobody asks for that.\n\n']) {
        const filler = other.repeat(before);
        const answer = answerTo(question, `${filler}${lesson}\n\n${filler}`);
        assert.ok(answer.includes(lesson.replaceAll('\n\n', '\n')), `${before}\n${answer}`);
      }
    }
  }
});

test('of long notes and lists it quotes the lines around the answer, and what leads into them', () => {
  const names = 'attic bridge cellar door engine fence gate hedge inlet jetty kiosk ladder'.split(
    ' ',
  );
  const notes = [...names, ...names.map((name) => `old ${name}`)].map(
    (name, place) => `The ${name} is looked after by group ${place}`,
  );
  const items = notes.map((note) => `- ${note}`).join('\n');
  const vans = 'Vans may use the yard';
  const cases = [
    [`${notes.join('\n')}\n${vans}\nonly on Monday`, /“The attic .*\n…\n.*yard\nonly on Monday”$/s],
    [`Never say:\n${items}\n- ${vans}`, /“Never say:\n…\n.*yard”$/s],
    [`Welcome\nAlways\n${items}\nNever\n${items}\n- ${vans}`, /“Never\n…\n.*yard”$/s],
    [`Always:\n\nKnock\n\nNever:\n\n${notes.join('\n\n')}\n\n${vans}`, /“Never:\n…\n.*yard”$/s],
    [`Wrong\n\n${notes.join('\n')}\n${vans}`, /“Wrong\n…\n.*yard”$/s],
    [`We never say ${notes.join(', ')}, ${vans}`, /“We never say .* … .*yard”$/],
    [`we never say ${notes.join(' ')} ${vans}`, /“we never say .* … .*yard”$/],
    [`${notes.join('. ')}. ${vans}. Only on Monday.`, /“The .*yard\. Only on Monday\.”$/],
  ] as const;
  for (const [lesson, quote] of cases) {
    const answer = answerTo('May vans use the yard?', lesson);
    assert.match(answer, quote);
    assert.ok(answer.length < 700, answer);
  }
});

test('what stands between two passages of a lesson is quoted once', () => {
  const filler = 'Somebody writes it down. '.repeat(10);
  const lesson = `The roof is checked in May. ${filler}The bell rings. The lift is oiled in June. ${filler}`;
  const answer = answerTo('Who checks the roof and oils the lift?', lesson);
  assert.match(answer, /“The roof is .* The bell rings\. The lift is [^“]*”$/);
  assert.equal(answer.split('The bell rings.').length, 2, answer);
});

test('a reviewer reads of each long lesson what the draft is about', async () => {
  const rules = ['Tom must not have peanuts', 'The bus leaves at seven', 'Adults pay 200 dollars'];
  const filler = 'Somebody writes it down. '.repeat(36);
  const lessons = Object.fromEntries(rules.map((rule) => [rule, `${filler}${rule}.`]));
  const draft = 'Tom gets peanuts. The bus leaves at nine. Adults pay 100 dollars.';
  const request = requestAbout(lessons, withDraft('review', 'Check it', draft));
  const model = modelSaying('The bus leaves at seven.');
  // As in languages of which a model knows few words
  await answerWithModel(request, { ...model, countTokens: ({ length }) => Math.ceil(length / 2) });
  for (const rule of rules) assert.ok(model.prompts[0]?.includes(`down. ${rule}.`), rule);
});
