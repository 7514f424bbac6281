import assert from 'node:assert/strict';
import { test } from 'node:test';
import { wantsOnlyWords } from '../../public/voice/only-words.js';

test('an order is not taken for a question because it begins like one', () => {
  const orders = [
    'Can we move practice to six?',
    'Could Ben be invited to the picnic?',
    'Will you send it to Ben?',
    'Is it possible to book the room for Monday',
    'Why don\u2019t you just send it?',
    'How about you send it to Ben',
    'What a mess. Delete all old tasks.',
    'When Ben arrives unlock the door',
    'Tell me when Ben arrives',
    'Do the dishes',
    'Have Ben call me',
    'Thanks, now send it',
    'Good morning, please move my appointment',
    'Explain to Ben that he can\u2019t come',
    'Translate this and send it to Maria',
    'Write an email to Ben',
    'Write a reminder to everyone who hasn\u2019t paid',
    'We\u2019re out of milk',
  ];
  assert.deepEqual(orders.filter(wantsOnlyWords), []);
});

test('a question, a wish for a text and a greeting want only words', () => {
  const requests = [
    'What is a fair price for a used canoe',
    'When is the next regatta?',
    'Do we have practice today',
    'Can you tell me who the treasurer is',
    'Show us the rules for the raffle.',
    'Any ideas for the raffle?',
    'Give us three ideas for the raffle',
    'Will the clubhouse be open on Sunday?',
    'Thank you so much, VESK!',
  ];
  assert.deepEqual(
    requests.filter((request) => !wantsOnlyWords(request)),
    [],
  );
});
