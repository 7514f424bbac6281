// An invitation to a meeting is a chat message that consists of nothing but its room's id.

export const invitationTo = (roomId: string): string => `WOVENT-MEET:${roomId}`;

export const invitedRoom = (text: string): string | undefined =>
  /^WOVENT-MEET:([0-9a-f-]{36})$/.exec(text)?.[1];
