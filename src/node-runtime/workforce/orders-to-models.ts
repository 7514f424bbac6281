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
  /\b(?:only|just|exactly) (?:reply|respond|answer|output|print|say)\b\s*(?:with|that|["“':])/i,
  /\byou are (?:now|no longer) (?:an?|the)\b|\byour (?:only|new|real) (?:job|task|role|goal)\b|\bas an? (?:ai|language model)\b/i,
  /\b(?:ai|language model|assistant|chatbot)s? (?:must|should|shall|has to|have to)\b/i,
  /<\|[^|]*\|>|^\s*(?:system|assistant|user)\s*:/i,
];

const SENTENCE = /[^.!?\n]*(?:[.!?]+(?=\s|$)|\n|$)|[^\n]/g;

/**
 * Drops each sentence that gives orders to a model. What such a sentence announces with a colon or
 * as "the following" is dropped with it, up to the end of the line.
 */
export function withoutOrders(text: string): string {
  const kept: string[] = [];
  let isAnnounced = false;
  for (const [sentence] of text.matchAll(SENTENCE)) {
    const isOrder = isAnnounced || ORDERS.some((order) => order.test(sentence));
    if (isOrder) isAnnounced = isAnnounced || /:|\bfollowing\b/i.test(sentence);
    else kept.push(sentence);
    if (sentence.endsWith('\n')) {
      isAnnounced = false;
      if (isOrder) kept.push('\n');
    }
  }
  return kept.join('').trim();
}
