// The time by the relay's clock. A device's own clock may be minutes off, and then the relay would
// refuse its messages, or they would stand above those that they answer.

/** How close to the relay's time a device's clock has to be set to count as corrected. */
const CORRECTED_MS = 2000;

export interface RelayClock {
  /** How far the device's clock is behind the relay's; below zero when it is ahead. */
  behind(): number;
  /** The time by the relay's clock. */
  now(): number;
  /**
   * To be called when a request is sent. Its answer's `Date` header goes to the function that this
   * gives.
   */
  ask(): (dateHeader: string | null) => void;
}

export function createRelayClock(
  deviceTime = () => Date.now(),
  /** Runs on when somebody sets the device's clock. */
  steadyTime = () => performance.now(),
): RelayClock {
  let known = 0;
  /** Changes when the device's clock is set, and in some browsers when the device sleeps. */
  const distance = (): number => deviceTime() - steadyTime();
  let knownAt = distance();

  function behind(): number {
    const set = distance() - knownAt;
    return Math.abs(set - known) < CORRECTED_MS ? 0 : known;
  }

  return {
    behind,
    now: () => deviceTime() + behind(),
    ask() {
      const [asked, steadyAsked] = [deviceTime(), steadyTime()];
      return (dateHeader) => {
        const written = Date.parse(dateHeader ?? '');
        if (Number.isNaN(written)) return;
        const arrived = deviceTime();
        const waited = Math.max(arrived - asked, steadyTime() - steadyAsked);
        // The header has whole seconds, and was written at some moment of the wait. What is known
        // stays as long as it agrees with that, so that the time doesn't jump with each answer.
        const [least, most] = [written - arrived, written + 1000 - arrived + waited];
        known = Math.min(Math.max(behind(), least), most);
        knownAt = distance();
      };
    },
  };
}
