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
  ].flatMap((line) => line.split(' ').map((word, place) => [word, place + 2] as const)),
);
const STEP_NUMBER = /^[ \t*#•-]*\d\d?[.)][\s*]/gm;

const HAN_DIGITS = '〇一二三四五六七八九';
const HAN_UNITS: ReadonlyMap<string, number> = new Map([
  ['十', 10],
  ['百', 100],
  ['千', 1000],
]);
const HAN_NUMBER = /[〇零一二两兩三四五六七八九十百千]+/g;

function hanValue(numeral: string): string {
  const signs = Array.from(numeral.replace(/[两兩]/g, '二').replace(/零/g, '〇'));
  if (!signs.some((sign) => HAN_UNITS.has(sign))) {
    return signs.map((sign) => HAN_DIGITS.indexOf(sign)).join('');
  }
  let sum = 0;
  let digit = 0;
  for (const sign of signs) {
    const unit = HAN_UNITS.get(sign);
    if (unit) sum += (digit || 1) * unit;
    digit = unit ? 0 : HAN_DIGITS.indexOf(sign);
  }
  return String(sum + digit);
}

function plainDigit(digit: string): string {
  const usual = digit.normalize('NFKC');
  if (/\d/.test(usual)) return usual;
  // The digits of a script follow one another, from its zero on.
  const code = digit.codePointAt(0) ?? 0;
  let value = 0;
  while (value < 9 && /\p{Nd}/u.test(String.fromCodePoint(code - value - 1))) value += 1;
  return String(value);
}

/** Writes digits of full width and of other scripts as the usual ones, and letters as well. */
export const withPlainDigits = (text: string): string =>
  text
    .replace(/，(?=[\d０-９]{3}(?![\d０-９]))/g, ',')
    .replace(/[Ａ-Ｚａ-ｚ．：]/g, (sign) => sign.normalize('NFKC'))
    .replace(/(?!\d)\p{Nd}/gu, plainDigit);

/** Also writes the number words as digits. */
const withPlainNumbers = (text: string): string =>
  withPlainDigits(text)
    .replace(HAN_NUMBER, (numeral) => (numeral === '一' ? numeral : hanValue(numeral)))
    .replace(/[\p{L}\p{M}]+/gu, (run) =>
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

export const isNumber = (word: string): boolean =>
  /^\d+$/.test(word) ||
  NUMBER_WORDS.has(word) ||
  (word !== '一' && word.replace(HAN_NUMBER, '') === '');

const MONEY = /[$€£¥￥฿]|円|元|บาท|\b(?:dollars?|euros?|CAD|USD|EUR)\b/i;

/** "The membership is $45" says what it costs, without the word. */
export const namesPrice = (text: string): boolean => MONEY.test(text) && /\p{Nd}/u.test(text);
