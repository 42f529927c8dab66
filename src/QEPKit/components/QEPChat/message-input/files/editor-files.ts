/** A file that stands in an editor, and is sent as a message of its own. */
export interface EditorFile {
  /** Its address in this page, by which markup names it. */
  readonly source: string;
  readonly file: File;
  /** The address of what is shown for it. */
  readonly picture: string;
}

/** They stay until they are sent: a draft may bring them back at any time. */
const filesBySource = new Map<string, EditorFile>();

export async function addEditorFile(file: File): Promise<EditorFile> {
  const source = URL.createObjectURL(file);
  const picture = isPicture(file) ? source : await drawCard(file);
  const editorFile = { source, file, picture };
  filesBySource.set(source, editorFile);
  return editorFile;
}

/** Without a network the editor shows the file's name alone. */
async function drawCard(file: File): Promise<string> {
  try {
    const { drawFileCard } = await import("./file-card.ts");
    return await drawFileCard(file);
  } catch (error) {
    console.warn(`No card can be drawn for ${file.name}.`, error);
    return "";
  }
}

/** After a reload the files of a draft are gone. */
export function findEditorFile(source: string): EditorFile | undefined {
  return filesBySource.get(source);
}

/** Their messages have them now. */
export function forgetEditorFiles(files: readonly File[]): void {
  for (const { source, file } of filesBySource.values()) {
    if (!files.includes(file)) continue;
    filesBySource.delete(source);
    URL.revokeObjectURL(source);
  }
}

export function isPicture({ type }: File): boolean {
  return type.startsWith("image/");
}

/** Office programs copy a picture beside the text that the user wants; file managers copy names beside files. */
export function findPastedFiles(data: DataTransfer | null): readonly File[] {
  const isText = data?.types.includes("text/html") && data.getData("text/plain").trim();
  return data && !isText ? [...data.files] : [];
}
