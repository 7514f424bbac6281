// The time by the node's clock. A device's own clock may be wrong by minutes or years, and members can
// only tell which of two changes was the later one when all their devices go by the same clock. The node
// also refuses messages with a date that is far from its own.

/** How close to the node's time a device's clock has to be set to count as corrected. */
const CORRECTED_MS = 2000;

export type NodeClock = ReturnType<typeof createNodeClock>;

export function createNodeClock(
  deviceTime = () => Date.now(),
  /** Runs on when somebody sets the device's clock. */
  steadyTime = () => performance.now(),
) {
  let known = 0;
  /** Changes when the device's clock is set, and in some browsers when the device sleeps. */
  const distance = (): number => deviceTime() - steadyTime();
  let knownAt = distance();

  /** How far the device's clock is behind the node's; below zero when it is ahead. */
  function behind(): number {
    const set = distance() - knownAt;
    return Math.abs(set - known) < CORRECTED_MS ? 0 : known;
  }

  return {
    behind,
    /** In ms since 1970; by the device's own clock until the node has answered. */
    now: () => deviceTime() + behind(),
    /** Learns the time from the answer to a request that is being sent, and passes it on. */
    async follow(answer: Promise<Response>): Promise<Response> {
      const [asked, steadyAsked] = [deviceTime(), steadyTime()];
      const response = await answer;
      const written = Date.parse(response.headers.get('date') ?? '');
      if (Number.isNaN(written)) return response;
      const arrived = deviceTime();
      const waited = Math.max(arrived - asked, steadyTime() - steadyAsked);
      // The header has whole seconds, and was written at some moment of the wait. What is known stays as
      // long as it agrees with that, so that the time doesn't jump with each answer.
      const [least, most] = [written - arrived, written + 1000 - arrived + waited];
      // In whole ms like any time since 1970; the steady time has fractions.
      known = Math.round(Math.min(Math.max(behind(), least), most));
      knownAt = distance();
      return response;
    },
  };
}
