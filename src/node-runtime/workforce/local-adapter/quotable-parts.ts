// Cuts a source into parts that still mean the same when they are quoted alone. An item without the
// "Never:" above it, or a wrapped line without the "not" before it, says the opposite of its lesson.

import { oneLine } from '../../../public/common/text.js';

/** After these a full stop ends no sentence, and neither does it after an initial. */
const SHORTENED =
  '\\b(?:Dr|Mr|Mrs|Ms|St|No|Prof|Sra?|Jr|[Tt]el|ext|approx|ca|max|min|incl|inkl|Nr|Fr|Hr|bzw|Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sept?|Oct|Okt|Nov|De[cz]|\\p{L})|str';
const STEP = '(?:^|[.!?:] )\\d\\d?';
/** "Am 15. Februar", "im 2. Stock" */
const ORDINAL =
  '\\b(?:[AaIi]m|[Dd](?:e[mnrs]|ie|as)|[Vv]o[mn]|[Zz]u[mr]|[Aa]b|[Bb]is|[Ss]eit|und|oder|[Jj]ede[mnrs]?) \\d\\d?|\\d\\d?(?=\\. (?:Jan|Jän|Feb|März|Apr|Mai|Jun|Jul|Aug|Sep|Okt|Nov|Dez))';
/**
 * The end of a sentence. It also separates the duties of an occupation, which are written as "1) …; 2) …".
 */
const SENTENCE_BREAK = new RegExp(
  `(?<=[.!?।؟۔]["”')]?)(?<!(?:${SHORTENED}|${STEP}|${ORDINAL})\\.) (?=[\\p{Lu}\\p{Lo}\\p{N}"“])|(?<=[。！？｡][」』”）]?) ?(?![。！？｡」』”）]|$)|; (?=\\d\\))`,
  'u',
);
const SENTENCE_END = /[.!?।؟۔。！？｡]["”')」』）]?$/;
/** After these signs stands no blank. */
const UNSPACED_END = /[。！？｡][」』”）]?$/;
const LIST_ITEM = /^(?:[-–*•]|\d\d?[.)]|[a-z]\)) /;
/** How a sentence begins that refers back */
const REFERENCE = 'Its?|They|Their|This|That|These|Those|He|She|Then|And|Also';
/**
 * How a sentence begins that limits the one before: "Dogs are allowed. Only on a lead." Quoted without it, a
 * rule allows too much.
 */
const LIMIT = [
  'But|However|Except|Exceptions?|Unless|Otherwise|Instead|Only|Not|No|Never',
  'Aber|Außer|Ausnahmen?|Ausgenommen|Nur|Nicht|Nie|Keine?n?|Jedoch|Allerdings|Sonst',
  'Mais|Sauf|Excepté|Seulement|Uniquement|Pas|Jamais|Cependant|Sinon',
  'Pero|Excepto|Excepción|Salvo|S[oó]lo|Nunca|Ma|Però|Tranne|Eccetto|Eccezione|Non|Mai|Mas|Exceto|Só|Apenas|Não',
  'Maar|Behalve|Alleen|Niet|Geen|Tenzij|Men|Utom|Unntatt|Undtagen|Bara|Bare|Kun|Inte|Ikke|Ale|Oprócz|Tylko|Nie',
  'Ama|Ancak|Fakat|Sadece|Но|Кроме|Только|Не|Але|Крім|Тільки|Лише|Αλλά|Όμως|Εκτός|Μόνο|Όχι|אבל|רק|חוץ',
  'و?لكن|إلا|فقط|ما عدا|लेकिन|मगर|सिर्फ|केवल|하지만|그러나|다만|단',
].join('|');
/** Both in scripts that put no blank after them */
const UNSPACED =
  '[它他她这這那]|それ|これ|その|この|但|不过|不過|除非|除了|否则|否則|しかし|ただし|でも|แต่|ยกเว้น';
/** A sentence that is quoted with the one before, as the next step is. */
const CONTINUATION = new RegExp(
  `^(?:(?:${REFERENCE}|${LIMIT})(?![\\p{L}\\p{M}])|${UNSPACED}|\\d\\d?\\. )`,
  'u',
);

/** Sentences, and lists with what leads into them. A part keeps its line breaks. */
export function quotableParts(content: string): string[] {
  const parts: string[] = [];
  const add = (text: string, joint: string | null): void => {
    parts.push(joint !== null && parts.length > 0 ? `${parts.pop()}${joint}${text}` : text);
  };
  let isInSentence = false;
  let isAnnounced = false;
  for (const line of content.split('\n').map(oneLine)) {
    if (line === '') {
      isInSentence = false;
      isAnnounced = parts.at(-1)?.endsWith(':') ?? false;
      continue;
    }
    const isListed = isAnnounced || LIST_ITEM.test(line);
    const [first = '', ...others] = isListed ? [line] : line.split(SENTENCE_BREAK);
    add(first, isListed || isInSentence || CONTINUATION.test(first) ? '\n' : null);
    const blank = UNSPACED_END.test(first) ? '' : ' ';
    for (const sentence of others) add(sentence, CONTINUATION.test(sentence) ? blank : null);
    isInSentence = !SENTENCE_END.test(line);
    isAnnounced ||= line.endsWith(':');
  }
  return parts;
}
