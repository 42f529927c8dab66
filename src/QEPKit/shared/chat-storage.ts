export const CHAT_STORAGE_KEY = "QEP_CHAT_STORAGE";

type StoredRecord = Record<string, unknown>;

/** What the chat screen remembers between visits: one JSON record in the page's local storage. */
export class ChatStorage {
  private static instance: ChatStorage | undefined;

  private stored: StoredRecord | undefined;

  static getInstance(): ChatStorage {
    return (this.instance ??= new ChatStorage());
  }

  getChatStorage(key: string): unknown {
    if (!key) throw new Error("No key provided");
    return this.read()[key];
  }

  /** Throws when the page's storage is full or closed; the value then holds until the page is left. */
  setChatStorage(key: string, value: unknown): void {
    const record = this.read();
    record[key] = value;
    try {
      localStorage.setItem(CHAT_STORAGE_KEY, JSON.stringify(record));
    } catch (error) {
      throw new Error("Fail to set chat storage", { cause: error });
    }
  }

  getChatStorageFromLocalStorage(): StoredRecord {
    try {
      const value: unknown = JSON.parse(localStorage.getItem(CHAT_STORAGE_KEY) ?? "{}");
      return isRecord(value) ? value : {};
    } catch {
      return {};
    }
  }

  private read(): StoredRecord {
    return (this.stored ??= this.getChatStorageFromLocalStorage());
  }
}

function isRecord(value: unknown): value is StoredRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
