/*
 * Sets up the login API and the handling of kick-outs, and registers that login needs two texts
 * and logout a session.
 */
import { registerValidateConfig } from "../api/api-registry.ts";
import { KickedOutHandler } from "./kick-out.ts";
import { LoginAction } from "./login.ts";

const requiredText = { required: true, rules: ["string"], allowEmpty: false };

/** The user's session: how it begins, lives on and ends. */
export class LoginModule {
  readonly loginAction = new LoginAction();
  /**
   * Shares the login action, so a kick-out also notices a logout that the application began.
   */
  readonly kickedOutHandler = new KickedOutHandler(this.loginAction);

  constructor() {
    registerValidateConfig({
      auth: { logout: true },
      params: { login: { userID: requiredText, userSig: requiredText } },
    });
    this.loginAction.init();
    this.kickedOutHandler.init();
  }
}
