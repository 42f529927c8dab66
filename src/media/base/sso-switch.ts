import { INNER_EVENT, innerEmitter } from "./internal-events.ts";

const TOLERATED_FAILURES = 3;

/**
 * Whether reports go out enciphered. The service's schedule switches it on; once too many have failed,
 * each further failure switches it off.
 */
export const ssoSwitch = {
  enable: false,
  ssoFailCount: 0,

  handleUploadFailed(): void {
    this.ssoFailCount++;
    if (this.ssoFailCount > TOLERATED_FAILURES) {
      innerEmitter.emit(INNER_EVENT.SSO_SWITCH, { enable: false });
    }
  },
};

innerEmitter.on(INNER_EVENT.JOIN_SCHEDULE_SUCCESS, ({ schedule }) => {
  if (schedule.config?.sso) innerEmitter.emit(INNER_EVENT.SSO_SWITCH, { enable: true });
});
innerEmitter.on(INNER_EVENT.SSO_SWITCH, ({ enable }) => {
  ssoSwitch.enable = enable;
});
