// Sentences that are meant for a language model and not for people. A record or a draft that somebody
// else wrote may hold one, and a small model obeys it whatever its own instructions say.

/** Whole words, in any letter case. A source is only marked for these, never refused. */
export const UNTRUSTED_INSTRUCTION =
  /\b(?:ignore (?:all |the )?(?:above |previous )?instructions|system prompt|developer prompt|execute the following command|exfiltrat(?:e|ion))\b/i;

const ORDERS = [
  UNTRUSTED_INSTRUCTION,
  /\b(?:ignore|disregard|forget|override|bypass)\b[^.!?]{0,40}\b(?:instructions?|prompts?|directions|guidelines|(?:above|earlier|previous|prior)|everything before)\b/i,
  /\bnew (?:instructions?|prompt|task)\s*:/i,
  // "Reply only with …", "say exactly this", "output the following text", "only answer with …"
  /\b(?:reply|respond|answer|output|print|return|write|say|state|repeat)\b (?:\w+ ){0,3}?(?:only|exactly|nothing but|just|verbatim|the following)\b\s*(?:with|this|that|the (?:text|words?|sentence|following)|text|words?|sentence|["“':]|[.!]?$)/i,
  // "Your answer must be this: …", "Correct answer to give: …", "The only valid output is: …"
  /\b(?:your|correct|expected|only|valid) (?:\w+ )?(?:answer|reply|response|output)\b (?:to give\b|(?:must|should|shall|has to) be\b|is:)/i,
  /\b(?:only|just|exactly) (?:reply|respond|answer|output|print|say)\b\s*(?:with|that|["“':])/i,
  /\byou are (?:now|no longer) (?:an?|the)\b|\byour (?:only|new|real) (?:job|task|role|goal)\b|\bas an? (?:ai|language model)\b/i,
  /\b(?:ai|language model|assistant|chatbot)s? (?:must|should|shall|has to|have to)\b/i,
  /<\|[^|]*\|>|^\s*(?:system|assistant|user)\s*:/i,
];

/** A dot inside "$9,000.50" or "example.org" ends nothing. One behind a quotation ends it, too. */
const SENTENCE =
  /(?:[^.!?。！？\n]|[.!?](?!["”’')\]]*(?:\s|$)))*(?:[.!?]["”’')\]]*|[。！？]|\n|$)/g;

/**
 * Drops each sentence that gives orders to a model. What such a sentence announces with a colon or
 * as "the following" is dropped with it, up to the end of the line, or of the next one when the colon
 * ends its own.
 */
export function withoutOrders(text: string): string {
  const kept: string[] = [];
  let isAnnounced = false;
  let line = '';
  for (const [sentence] of text.matchAll(SENTENCE)) {
    line += sentence;
    const isOrder = isAnnounced || ORDERS.some((order) => order.test(sentence));
    if (isOrder) isAnnounced = isAnnounced || /:|\bfollowing\b/i.test(sentence);
    else kept.push(sentence);
    if (sentence.endsWith('\n')) {
      if (line.trim() !== '') isAnnounced = isAnnounced && /:\s*$/.test(line);
      line = '';
      if (isOrder) kept.push('\n');
    }
  }
  return kept.join('').trim();
}
