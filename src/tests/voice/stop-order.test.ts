import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isStopOrder, stopsOneThing } from '../../public/voice/stop-order.js';

test('every ordinary way to say stop is an order, and no sentence that merely has the word', () => {
  const orders = [
    'stop',
    'STOP!!!',
    'Hey VESK, stop everything now, please',
    'cancel that',
    'That\u2019s enough.',
    'No, wait, stop it',
    'please stop all work',
    'stop working on the newsletter',
    'I want you to stop',
    "stop what you're doing",
    'Could you please cancel my last request?',
    'call everything off',
    'put all of it on hold',
    "don't continue",
    'Stop the AI',
    'Stop everything at River Club until Monday',
    'Stop all work in our company',
    'Everything has to stop',
    'I want everything to stop',
    'Tell everybody to stop',
    'Stop everything, it is too expensive',
    'Stop sending me checklists',
    'Stop looking for work',
    'We are on holiday, stop everything',
    "It's too expensive, so please stop it",
    'Until Monday, pause all work',
    "Stop everything, it's late, put the rest off to Monday",
    'Please stop, we are in a meeting, call me later',
  ];
  const others = [
    '',
    'please',
    'What time does the bus stop?',
    'Write instructions how to stop a bicycle',
    "Don't stop",
    'Why did you stop?',
    'How do I stop monitoring?',
    'Stop by the bakery',
    'Stop at the bakery',
    'Does everything stop at noon?',
    'It is where the buses stop',
    'This is the last stop',
    'We are late, stop by the bakery',
    'Stop everything from falling off the shelf',
    'Stop everything: how did the week go?',
    'Cancel the dentist on Friday',
    'Enough chairs for 40 people?',
    'Stop the newsletter from landing in the spam folder',
    'Stop working on Sundays: write a policy for the staff',
    'Draft a plan to end all work by Friday',
    `stop working on ${'the newsletter '.repeat(30)}`,
  ];
  assert.deepEqual([...orders, ...others].filter(isStopOrder), orders);
});

test('whoever stops one thing does not mean everything, and whoever may mean everything does', () => {
  const everything = [
    'Hold on',
    'Hang on a second, please',
    'Freeze!',
    'Freeze all work',
    'Hold everything',
    'Stop right there',
    'Stop until Monday',
    'Cut it out',
    'No more checklists',
    'Leave us alone',
    'Stop it',
    'Cancel that',
    'Stop all tasks',
    'Cancel every order',
    'Suspend monitoring for a week',
    'Pause for two hours',
    'Stop creating notes in our workspace',
    "We don't want any more reviews",
    'Stop hiring people',
    'Stop reviewing our notes',
    'Stop sending me checklists',
    'Stop monitoring the boathouse',
    'Stop working on the newsletter and on everything else',
  ];
  const oneThing = [
    'Stop sending letters to Mr Smith',
    'Cancel the order',
    'Please cancel my last request',
    'Cancel the order for paint',
    'Stop working on the newsletter',
    'Stop with the newsletter',
    'Stop the work on the newsletter',
    'Put the newsletter job on hold',
    'The mission about the regatta must stop',
  ];
  const others = ['Hold on to the receipts', 'Freeze the budget', 'Leave', 'Hold the meeting'];
  const requests = [...everything, ...oneThing, ...others];
  assert.deepEqual(requests.filter(isStopOrder), [...everything, ...oneThing]);
  assert.deepEqual(requests.filter(stopsOneThing), oneThing);
});
