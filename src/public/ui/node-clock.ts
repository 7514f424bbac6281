// The time by the node's clock. The clock of a device may be wrong by hours or years, and members can
// only tell which of two changes was the later one when all their devices go by the same clock.

export interface NodeClock {
  /** In ms since 1970; by the device's own clock until the node has answered. */
  now(): number;
  /** Learns the time from the answer to a request that is being sent, and passes it on. */
  follow(answer: Promise<Response>): Promise<Response>;
}

export function createNodeClock(deviceTime: () => number = Date.now): NodeClock {
  /** By how much the node is ahead of the device. */
  let ahead = 0;
  return {
    now: () => deviceTime() + ahead,
    async follow(answer) {
      const asked = deviceTime();
      const response = await answer;
      const named = Date.parse(response.headers.get('date') ?? '');
      if (Number.isNaN(named)) return response;
      // The node wrote the time, cut to the second, at some moment of the request. A device that may
      // be right by that keeps its own, finer time.
      const least = named - deviceTime();
      const most = named + 1000 - asked;
      ahead = Math.min(Math.max(ahead, least), most);
      return response;
    },
  };
}
