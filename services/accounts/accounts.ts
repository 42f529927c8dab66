import { MAX_NICKNAME_LENGTH, readName } from "#common";
import type { Database, Statement } from "../database/database.ts";
import { ROBOT_ID_PREFIX } from "../messaging/users/robot-ids.ts";
import { AccountRefusal } from "./account-refusal.ts";
import { hashPassword, isRightPassword } from "./passwords.ts";

const USERNAME = /^[A-Za-z][A-Za-z0-9_-]{3,31}$/;
const MIN_PASSWORD_LENGTH = 6;
const MAX_PASSWORD_LENGTH = 1024;

interface Registration {
  readonly username: string;
  readonly password: string;
  readonly nickname: string;
}

/** Who has an account, and with which password. User names are the same in any letter case. */
export class Accounts {
  private readonly find: Statement<{ userId: string; passwordHash: string | null }>;
  private readonly findRobot: Statement;
  private readonly insert: Statement;
  private readonly removePassword: Statement;

  constructor(private readonly database: Database) {
    this.find = database.prepare(
      "SELECT user_id AS userId, password_hash AS passwordHash FROM accounts WHERE user_id = ?",
    );
    this.findRobot = database.prepare(
      `SELECT 1 FROM users WHERE user_id = '${ROBOT_ID_PREFIX}' || ? COLLATE NOCASE`,
    );
    this.insert = database.prepare(
      "INSERT INTO accounts (user_id, password_hash, created_at) VALUES (?, ?, unixepoch())",
    );
    this.removePassword = database.prepare(
      "UPDATE accounts SET password_hash = NULL WHERE user_id = ?",
    );
  }

  /** Answers the new user ID, which keeps the spelling of the registration. Both profile and account are made, or none. */
  async register(
    { username, password, nickname }: Registration,
    createProfile: (userId: string, nick: string) => void,
  ): Promise<string> {
    const userId = username.trim();
    const nick = readName(nickname);
    checkRegistration({ username: userId, password, nickname: nick });
    this.refuseTaken(userId);
    const passwordHash = await hashPassword(password);

    this.database.change(() => {
      // Somebody else may have taken the name in the meantime.
      this.refuseTaken(userId);
      this.insert.run(userId, passwordHash);
      createProfile(userId, nick);
    });
    return userId;
  }

  async logIn(username: string, password: string): Promise<string> {
    const account = this.find.get(username.trim());
    const isRight = await isRightPassword(password, account?.passwordHash);
    // Somebody may have cancelled the account in the meantime.
    if (!account || !isRight || !this.isActive(account.userId)) {
      throw new AccountRefusal(401, "用户名或密码错误");
    }
    return account.userId;
  }

  /** Tells whether an ID, in its own spelling, has an account that can log in. */
  isActive(userId: string): boolean {
    const account = this.find.get(userId);
    return account?.userId === userId && account.passwordHash !== null;
  }

  isCancelled(userId: string): boolean {
    return this.find.get(userId)?.passwordHash === null;
  }

  /** Nobody else can take the name afterwards, and with it the old chats. */
  cancel(userId: string): void {
    this.database.change(() => this.removePassword.run(userId));
  }

  /** Whoever types the name of a robot looks for that. */
  private refuseTaken(userId: string): void {
    if (this.find.get(userId) || this.findRobot.get(userId))
      throw new AccountRefusal(409, "用户名已存在");
  }
}

function checkRegistration({ username, password, nickname }: Registration): void {
  if (!USERNAME.test(username)) {
    throw new AccountRefusal(
      400,
      "用户名需 4-32 位，以字母开头，仅含英文字母、数字、下划线和短横线",
    );
  }
  if (!nickname) throw new AccountRefusal(400, "请输入昵称");
  if (nickname.length > MAX_NICKNAME_LENGTH) {
    throw new AccountRefusal(400, `昵称不能超过 ${MAX_NICKNAME_LENGTH} 个字符`);
  }
  if (password.length < MIN_PASSWORD_LENGTH) {
    throw new AccountRefusal(400, `密码至少 ${MIN_PASSWORD_LENGTH} 位`);
  }
  if (password.length > MAX_PASSWORD_LENGTH) {
    throw new AccountRefusal(400, `密码不能超过 ${MAX_PASSWORD_LENGTH} 位`);
  }
}
