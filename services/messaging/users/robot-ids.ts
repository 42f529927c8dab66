/** Clients know robots by this, and nobody can register with such a name. */
export const ROBOT_ID_PREFIX = "@RBT#";

export function isRobot(userId: string): boolean {
  return userId.startsWith(ROBOT_ID_PREFIX);
}
