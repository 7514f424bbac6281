// Tells a question from an order for a text, which may be put as a question too. An answer stands in a
// source or it doesn't; a text has to be written.

const POLITE = '(?:(?:hello|hi|hey|vesk|please)\\b[\\s,]*)*';
/** Single words, or a long text could be read in endless ways. */
const WISH =
  '(?:(?:hello|hi|hey|vesk|please|now|can|could|may|would|will|you|(?:i|we)\\Wd|let\\Ws|i|we|need|want|like|have|get|to|me|us|help|with|give)\\b[\\s,]*)*';
const TEXT =
  'an? (?:[\\w-]+ ){0,2}(?:text|letter|e-?mail|message|poster|sign|notice|flyer|checklist|plan|agenda|invitation|reminder|speech|poem|post|summary|report|slogan|story)';
/** "Letter to the landlord about the heating" */
const TEXT_ALONE =
  '(?:[\\w-]+ ){0,2}(?:letter|e-?mail|message|poster|flyer|invitation|speech|poem) (?:to|for|about)';
/** "Answer this complaint", but "Answer this question: …" and "Answer the following question: …" */
const ANSWER = 'answer (?:this|the|an?|my|our) (?!(?:[\\w-]+ )?question)';

/** "Remind the parents of the form"; but "Remind me when it is due" asks, and "Thank you" does neither. */
const ADDRESS =
  '(?:tell|remind|inform|invite|thank|congratulate) (?!me\\b|us\\b|you\\b)|repl(?:y|ies)\\b|respond\\b|announce\\b|apologi[sz]e\\b';
const IDEAS = 'give (?:me |us )?(?:[\\w-]+ ){0,2}(?:ideas|examples|suggestions)';

/** "May I make a copy of the key" asks, also without a question mark; "May I have a poster" doesn't. */
const PERMISSION = `${POLITE}(?:can|could|may) (?:i|we) (?!have|get)`;

/** "Could you please draft …", "I need a poster …" */
const WANTS_TEXT = new RegExp(
  `^(?!${PERMISSION})${WISH}(?:${ADDRESS}|${ANSWER}|(?:(?:re)?write|draft|prepare|compose|create|make|design|plan|outline|summari[sz]e|translate|re(?:phrase|word)|proofread|correct|(?:fix|review|check) (?:this|the (?:text|wording|spelling|grammar|typos?|mistakes?))|improve|shorten|simplify|propose|suggest|brainstorm|develop|produce|compile|generate|turn|put together|come up with|${IDEAS}|${TEXT}|${TEXT_ALONE})\\b)`,
  'i',
);

/** "Find out when the pool opens, and write an invitation"; but "How do I lock up and write the log" asks. */
const THEN_WRITE = new RegExp(
  `^(?!(?:how|what|when|where|who|whose|which|why|whoever|if|is|are|do|does|did|may|must|should|can i|can we)\\b).*(?:[,.]|\\band|\\bthen) (?:then |please )*(?:${ADDRESS}|(?:(?:re)?write|draft|compose|summari[sz]e|translate|(?:make|create|prepare) an?)\\b)`,
  'is',
);

/** "Can you make a poster?" and "Write to Ana, who asks: may I come?" are orders; "Plan for May?" is a question. */
const ORDER_WITH_QUESTION_MARK = new RegExp(
  `\\b(?:can|could|would|will) you\\b|^${POLITE}(?:(?:can|could|may) (?:i|we) |help |(?:re)?write |draft |prepare |translate |reply |${ANSWER})`,
  'i',
);

/** Orders in other languages, and requests in the form of a question. */
const ELSEWHERE: readonly RegExp[] = [
  /^(?:(?:hallo|bitte|bonjour|s['’]il (?:te|vous) pla[iî]t|hola|por favor|ciao|per favore|olá|привет|пожалуйста|vesk)[\s,!]*)*(?:(?:schreib|verfass|entw[ei]rf|formulier|erstell|übersetz|fass)(?:e|en|t)?|écri(?:s|vez)|rédige[rz]?|prépare[rz]?|résume[rz]?|tradui(?:s|sez)|escr[ií]b[ae](?:me|nos)?|redact[ae]|resum[ae]|traduce|traduzca|scriv[ai](?:mi|ci)?|riassum[ai]|traduci|escrev[ae]|traduza|schrijf|vertaal|(?:напиши|составь|переведи)(?:те)?)(?!\p{L})/iu,
  // "Kannst du mir sagen, wer den Plan erstellen muss?" asks for no plan.
  /\b(?:kannst|könntest|würdest|können|könnten|würden) (?:du|sie|ihr)\b(?! (?:mir|uns) (?:bitte )?(?:sagen|erklären)).*(?:schreiben|verfassen|entwerfen|formulieren|erstellen|übersetzen|zusammenfassen)(?!\p{L})/iu,
  /\b(?:peux|pourrais|pouvez|pourriez)[- ](?:tu|vous)\b(?! (?:me|nous) (?:dire|expliquer)).*(?:écrire|rédiger|préparer|résumer|traduire)\b/i,
  // "¿Puede un niño escribir en el libro?" and "¿Quién puede preparar la sala?" are questions.
  /^(?:hola|vesk|por favor|[\s,¿])*(?:(?:me|nos) )?(?:puedes?|podrías?)\b(?! (?:una?|el|la|los|las|decir(?:me|nos)|explicar(?:me|nos)) ).*(?:escribir|redactar|preparar|resumir|traducir)/i,
  /^(?:من فضلك[\s،]*)?(?:اكتب|لخص|ترجم)/,
  /(?:लिखो|लिखिए|लिखें|लिख दो|लिख दीजिए)[।!?]?$/,
  /(?:書い|作っ|作成し|まとめ|要約し|翻訳し)て(?:ください|下さい|くれ|もらえ|ほしい|。|$)/,
  // "我可以写字吗？" asks whether somebody may write.
  /^(?:你好|您好|请|請|麻烦|麻煩|你|您|能|可以|(?:帮|幫|给|給)(?:我们|我們|我)?|[，\s])*(?:写|寫|起草|翻译|翻譯|总结|總結)/,
  /(?:써|작성해|번역해|요약해) ?(?:줘|주세요|주십시오|줄래요|주실래요)[.!?]?$/,
];

/** Whether a task says by itself that a text is to be written. */
export const asksForText = (task: string): boolean =>
  ELSEWHERE.some((order) => order.test(task)) ||
  ((WANTS_TEXT.test(task) || THEN_WRITE.test(task)) &&
    (!task.endsWith('?') || ORDER_WITH_QUESTION_MARK.test(task)));
