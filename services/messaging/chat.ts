/** Names what two users say to each other, whoever asks. */
export function chatOfPair(userId: string, otherId: string): string {
  const [first, second] = userId < otherId ? [userId, otherId] : [otherId, userId];
  return `pair:${first}:${second}`;
}

export function chatOfGroup(groupId: string): string {
  return `group:${groupId}`;
}
