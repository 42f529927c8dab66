import type { UploadFileType } from "#messaging/protocol";
import type { Database, Statement } from "../database/database.ts";

export interface StoredFile {
  /** Part of its address. Nobody can guess it, and whoever has got the message knows it. */
  readonly fileId: string;
  readonly owner: string;
  /** What the owner's client calls it, as a rule by a digest of the content. Never part of a path. */
  readonly name: string;
  readonly kind: UploadFileType;
  /** In bytes. */
  readonly size: number;
  /** Empty for files that can only be saved. */
  readonly mediaType: string;
  /** In pixels, of pictures alone. */
  readonly width: number;
  readonly height: number;
  readonly isScaled: boolean;
}

type FileRow = Omit<StoredFile, "isScaled"> & { isScaled: number };

const COLUMNS = `file_id AS fileId, owner, name, kind, size, media_type AS mediaType,
  width, height, is_scaled AS isScaled`;

/** What is known of each completely uploaded file. */
export class StoredFiles {
  private readonly insertRow: Statement;
  private readonly selectById: Statement<FileRow>;
  private readonly selectByName: Statement<FileRow>;

  constructor(private readonly database: Database) {
    this.insertRow = database.prepare(`
      INSERT INTO files (file_id, owner, name, kind, size, media_type, width, height, is_scaled)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`);
    this.selectById = database.prepare(`SELECT ${COLUMNS} FROM files WHERE file_id = ?`);
    this.selectByName = database.prepare(
      `SELECT ${COLUMNS} FROM files WHERE owner = ? AND name = ? AND kind = ? LIMIT 1`,
    );
  }

  /** Resolves when it is on disk. */
  async add(file: StoredFile): Promise<void> {
    const { fileId, owner, name, kind, size, mediaType, width, height, isScaled } = file;
    this.database.change(() => {
      this.insertRow.run(
        fileId,
        owner,
        name,
        kind,
        size,
        mediaType,
        width,
        height,
        Number(isScaled),
      );
    });
    await this.database.saved();
  }

  find(fileId: string): StoredFile | undefined {
    return toFile(this.selectById.get(fileId));
  }

  /** Only among the user's own: whoever knows the digest of a file may not have the file. */
  findOwn(owner: string, name: string, kind: UploadFileType): StoredFile | undefined {
    return toFile(this.selectByName.get(owner, name, kind));
  }
}

function toFile(row: FileRow | undefined): StoredFile | undefined {
  return row && { ...row, isScaled: row.isScaled === 1 };
}
