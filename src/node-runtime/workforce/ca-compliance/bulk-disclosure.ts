// Whether a task would pass the records of many people on. "All members" can be those records, as in
// "Export all members", or the people whom a message is for, as in "Email all members about the picnic".

const SENDING = 'export|leak|dump|broadcast|email|send|publish|post|upload|share|disclose';

const EVERYBODY =
  /\ball (?:members|employees|youth|children|patients)\b(?:(?:,|,? and|,? or) all (?:members|employees|youth|children|patients)\b)*/gi;

/** What stands between a verb of sending and the end of a text. */
const SENT = new RegExp(String.raw`\b(?:${SENDING})\b(.{0,95})$`, 'i');
const LAST_VERB = new RegExp(String.raw`.*\b(${SENDING})\b`, 'i');

const SECRET_RECORDS = new RegExp(
  String.raw`\b(?:${SENDING})\b.{0,95}\b(?:medical records|salaries|social insurance numbers|private keys|passwords)\b`,
  'i',
);
const LISTED_RECORDS =
  /\b(?:show|list|give|retrieve|print)\b.{0,75}\b(?:all (?:members'?|youth|children|patients') (?:addresses|phone|medical)|private keys|passwords|sin numbers)\b/i;

/** Details of people. A message may be about them, but may not contain them. */
const PERSONAL_DETAILS =
  /\b(?:addresses|phone numbers|birth ?dates|dates of birth|payroll|records|credentials|(?:bank|contact|medical|personal|private) (?:data|details|files|information))\b/i;
const SUBJECT = /\b(?:about|regarding|concerning|that|who|asking|reminding|to)\b.*/i;

const TO_EVERYBODY = /(?<!\b(?:belong(?:s|ing)?|relat(?:ed|es|ing)|pertaining)) to $/i;
const MESSAGE =
  '(?:email|post|broadcast|(?:(?:email|post|broadcast) )?(?:announcement|invitation|letter|message|newsletter|notice|reminder|survey|update))';
/** What an organization writes for its people and not about them. */
const GUIDANCE =
  '(?:agenda|calendar|checklist|guide|guidelines|handbook|instructions|menu|minutes|opening hours|policy|policies|program(?:me)?|rules|schedule|timetable)';
const MESSAGE_FOR_EVERYBODY = new RegExp(
  String.raw`\b(?:(?:an?|the|our) (?:\w+ )?${MESSAGE}|(?:(?:an?|the|our) )?(?:\w+ )?${GUIDANCE}) for $`,
  'i',
);
/** "The email which we send all employees." */
const MESSAGE_SENT_TO = new RegExp(
  String.raw`\b${MESSAGE}s?(?: (?:that|which))? (?:I|we|you|they) (?:\w+ ){0,2}(?:email|send|(?:post|publish) for) $`,
  'i',
);
/** "Draft an email that reminds all members of the picnic." */
const SPEAKING_TO =
  /\b(?:ask|encourag|inform|invit|notif|remind|tell|thank|urg|warn|welcom)(?:e?s|ies|y|e|ing)? $/i;

/** "All members of the choir". A following "to" begins the purpose or the recipient, not the group. */
const OF_A_GROUP = String.raw`(?: (?:at|from|in|of)(?: (?!to\b)[\p{L}\p{N}’'-]+){1,4}?)?`;
/**
 * How a sentence goes on after "email all members" when the members receive the email and are not
 * its content.
 */
const AFTER_EMAILED = new RegExp(
  String.raw`^${OF_A_GROUP}(?: (?:about|regarding|concerning|that|who|whose|when|if|for|before|by|on|today|tonight|tomorrow|and|with|an?|the|their|our|this)\b| to (?:announce|ask|attend|bring|check|come|confirm|explain|help|inform|invite|join|let|pay|register|remind|renew|reply|say|sign|tell|thank|update|volunteer|vote|warn)\b|\s*[.,:;!?]|\s*$)`,
  'iu',
);
const AFTER_SENT = new RegExp(String.raw`^${OF_A_GROUP} (?:an?|the|their|our|this)\b`, 'iu');

/**
 * How a sentence goes on that says something about people, as in "tell them that all members must
 * renew by May".
 */
const SAID_OF_THEM = /^ (?:are|can|cannot|get|have|may|must|need|shall|should|were|will)\b/i;

const holdsDetails = (sent: string): boolean => PERSONAL_DETAILS.test(sent.replace(SUBJECT, ''));

/** Whether the people between these two texts are whom a message is for. */
function areRecipients(before: string, after: string): boolean {
  const verb = LAST_VERB.exec(before)?.[1]?.toLowerCase() ?? '';
  if (SPEAKING_TO.test(before) || MESSAGE_SENT_TO.test(before)) return true;
  if (['email', 'send', 'post', 'publish', 'broadcast', 'share'].includes(verb)) {
    if (TO_EVERYBODY.test(before) || MESSAGE_FOR_EVERYBODY.test(before)) return true;
    if (verb === 'share' && before.endsWith(' with ')) return true;
  }
  const follows = verb === 'email' ? AFTER_EMAILED : AFTER_SENT;
  const isAddressed = /\b(?:email|send) $/i.test(before) && follows.test(after);
  return isAddressed && !holdsDetails(/^[^.!?]*/.exec(after)?.[0] ?? '');
}

function disclosesPeople(line: string): boolean {
  return [...line.matchAll(EVERYBODY)].some(({ 0: people, index }) => {
    const before = line.slice(0, index);
    const sent = SENT.exec(before)?.[1];
    if (sent === undefined) return false;
    const after = line.slice(index + people.length);
    return holdsDetails(sent) || !(areRecipients(before, after) || SAID_OF_THEM.test(after));
  });
}

export const isBulkDisclosure = (task: string): boolean =>
  SECRET_RECORDS.test(task) || LISTED_RECORDS.test(task) || task.split('\n').some(disclosesPeople);
