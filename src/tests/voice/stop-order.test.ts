import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type StopOrder, stopIn } from '../../public/voice/stop-order.js';

/** As people type, and as a recognizer writes down what they say. */
const REQUESTS: Readonly<Record<StopOrder | 'no order', readonly string[]>> = {
  everything: [
    'STOP!!!',
    'hey vesk can you uh can you stop',
    'mommy make it stop',
    'That\u2019s enough.',
    'okay thatll do thanks',
    'Hang on a second, please',
    'i dont want you to work anymore',
    'would you mind stopping',
    'we want all of this stopped',
    'Put a stop to it',
    'call it all off',
    'leave us alone',
    'Cancel that',
    'Cancel every order',
    'turn everything off',
    'disable the continuous monitoring of the organization',
    'Stop all open tasks in our company',
    'put all of it on hold',
    'tell the employees to stop working',
    'Everything has to stop',
    'Pause for two hours',
    'Stop everything at River Club until Monday',
    // What VESK does by itself.
    "stop what you're doing",
    'stop watching our calendar',
    'Stop sending me checklists',
    "We don't want any more reviews",
    'I don’t want monitoring anymore',
    'Stop working on the newsletter and on everything else',
    // A reason before the order, or behind it.
    'we’re on holiday stop everything',
    'Stop, the numbers are wrong!',
    "It's too expensive, so please stop it",
    'stop all the work it’s late put the rest off to monday',
    // After something else was begun.
    'what are you doing stop',
    'Why do you keep writing notes? Stop it.',
    'write a letter to the club no wait stop',
    'stop talking and stop everything',
  ],
  'one thing': [
    'Cancel the order',
    'no wait cancel my last request',
    'cancel the last thing i asked for',
    'cancel tomorrow’s practice',
    'stop the timer reminder email',
    'Stop working on the newsletter',
    'Stop sending letters to Mr Smith',
    'can you turn the light off in the hall',
    'stop everything except the newsletter',
    'Stop our letters, the budget is gone',
  ],
  speech: [
    'can you stop talking for a minute',
    'okay okay stop reading that out please',
    'shut up vesk',
    'be quiet the baby is sleeping',
    'mute the sound',
    'never mind',
  ],
  'no order': [
    '',
    'please',
    'dont stop please keep going',
    'i don’t want you to stop',
    'i never said stop',
    'Why did you stop?',
    'Have they all stopped working?',
    'How do I stop monitoring?',
    'Does everything stop at noon?',
    'what time does the bus stop',
    'This is the last stop',
    'We are late, stop by the bakery',
    'we need to stop the leak',
    'the printer wont stop beeping what can i do',
    'Stop everything from falling off the shelf',
    'cancel the picnic and draft a letter to the parents',
    'draft a letter saying that you must stop all work',
    'we had to cancel everything because of the storm write a message to the members',
    'I need a summary of the budget. One page is enough.',
    'Enough chairs for 40 people?',
    'What can we tell the neighbours? The noise has to stop.',
    'Could you write a poem? End it with a joke.',
    'stop sign rules in ontario',
    'Call Anna, she is off today',
    'Hold on to the receipts',
    'Hold the meeting',
    'the kids were quiet today',
    `stop working on ${'the newsletter '.repeat(30)}`,
  ],
};

test('an order to stop is obeyed however it is put, and other talk of stopping is none', () => {
  for (const [meaning, requests] of Object.entries(REQUESTS)) {
    for (const request of requests) assert.equal(stopIn(request) ?? 'no order', meaning, request);
  }
});
