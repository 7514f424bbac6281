// The node runs this module too.

// How a call to an outside AI service can fail. Where several were asked, the node's answer has only these texts, so
// the page knows a failure by the very text that the node gives it.

export const PROVIDER_FAILURES = {
  timeout: 'Provider request timed out',
  unreachable: 'Provider could not be reached',
  invalid: 'Provider returned an invalid response',
  empty: 'Provider did not return text or a supported proposal',
  sensitive:
    'Remove secrets and confidential or youth personal information before using external AI',
  noneAnswered: 'No AI provider completed its assignment',
} as const;

const STATUS = 'Provider returned HTTP ';
export const statusFailure = (status: number): string => `${STATUS}${status}`;

/** What has failed: one of the names above, or the service's HTTP status. */
export function failureIn(text: string): keyof typeof PROVIDER_FAILURES | number | undefined {
  const status = text.split(STATUS)[1];
  if (status !== undefined) return Number(status);
  const names = Object.keys(PROVIDER_FAILURES) as (keyof typeof PROVIDER_FAILURES)[];
  return names.find((name) => text.endsWith(PROVIDER_FAILURES[name]));
}
