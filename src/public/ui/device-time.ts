/** A moment by this device's clock, as a `datetime-local` field takes it: `2026-03-02T14:30`. */
export const deviceTime = (moment: Date): string =>
  new Date(moment.getTime() - moment.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
