// Reads the numbers of a text: "$1,500.00", "1500" and "１５００" are one number, and so are "9:00",
// "9", "nine" and "九".

import { wordsIn } from '../../common/words.js';

/** From two on, since "one" is mostly no number. */
const NUMBER_WORDS: ReadonlyMap<string, number> = new Map(
  [
    'two three four five six seven eight nine ten eleven twelve',
    'deux trois quatre cinq six sept huit neuf dix onze douze',
    'dos tres cuatro cinco seis siete ocho nueve diez',
    'zwei drei vier fünf sechs sieben acht neun zehn elf zwölf',
    'สอง สาม สี่ ห้า หก เจ็ด แปด เก้า สิบ',
    '二 三 四 五 六 七 八 九 十',
  ].flatMap((line) => line.split(' ').map((word, place) => [word, place + 2] as const)),
);
const STEP_NUMBER = /^[ \t*#•-]*\d\d?[.)][\s*]/gm;

/** Writes the digits, letters and signs of full width as the usual ones. */
export const withPlainDigits = (text: string): string =>
  text.replace(/[！-～]/g, (sign) => sign.normalize('NFKC'));

/** Also writes the number words as digits. */
const withPlainNumbers = (text: string): string =>
  withPlainDigits(text).replace(/[\p{L}\p{M}]+/gu, (run) =>
    wordsIn(run)
      .map((word) => NUMBER_WORDS.get(word.toLowerCase()) ?? word)
      .join(' '),
  );

/** The numbers that a text has in digits. */
export const digitsOf = (text: string): string[] =>
  (
    withPlainDigits(text)
      .replace(STEP_NUMBER, '')
      .match(/\d+(?:[.,:]\d+)*/g) ?? []
  ).map((number) =>
    number
      .replace(/,(?=\d{3}(?!\d))/g, '')
      .replace(/[,:]/g, '.')
      .replace(/\.0+$/, '')
      .replace(/^0+(?=\d)/, ''),
  );

export const numbersOf = (text: string): string[] => digitsOf(withPlainNumbers(text));

export const isNumber = (word: string): boolean => /^\d+$/.test(word) || NUMBER_WORDS.has(word);

const MONEY = /[$€£¥￥฿]|円|元|บาท|\b(?:dollars?|euros?|CAD|USD|EUR)\b/i;

/** "The membership is $45" says what it costs, without the word. */
export const namesPrice = (text: string): boolean => MONEY.test(text) && /\p{Nd}/u.test(text);
