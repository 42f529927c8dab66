import { UserProfileModule } from "./user-profiles.ts";
import { UserStatusModule } from "./user-status.ts";

/** What the client knows about people: their profiles and whether they are there. */
export class UserModule {
  readonly userProfile = new UserProfileModule();
  readonly userStatus = new UserStatusModule();

  constructor() {
    this.userProfile.init();
    this.userStatus.init();
  }
}
