import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isStopOrder } from '../../public/voice/stop-order.js';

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
