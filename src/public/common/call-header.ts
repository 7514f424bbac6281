/** Names a page's call, so that the node carries it out once, however often the browser sends it. */
export const CALL_HEADER = 'x-wovent-call';
