/** How long log-in work waits and how often it tries. A wait ends earlier when nothing is under way that could help. */
export const LIMITS = {
  READY_MS: 8_000,
  REQUIRED_READY_MS: 20_000,
  READY_TO_SAVE_MS: 25_000,

  /** On a slow network the home screen opens all the same, and goes on logging in. */
  HOME_OPENS_MS: 600,

  LOGIN_RETRIES: 5,
  LOGIN_RETRY_PAUSE_MS: 1_200,
  LOGIN_RETRIES_AFTER_REGISTRATION: 6,
  LOGIN_RETRY_PAUSE_AFTER_REGISTRATION_MS: 1_500,

  /** So many refusals of the messaging service in a row end a session. */
  REFUSALS: 8,
  PAUSE_AFTER_FAILURE_MS: 1_500,

  /** A device that is thrown out again so soon gives way to the other one. */
  RIVAL_DEVICE_MS: 60_000,

  /** Coming back to a page raises several events at once. */
  RETURN_PAUSE_MS: 800,
} as const;
