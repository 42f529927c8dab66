import type { AudioMessageModule } from "./audio/audio-messages.ts";
import type { FileMessageModule } from "./file/file-messages.ts";
import type { ImageMessageModule } from "./image/image-messages.ts";
import type { VideoMessageModule } from "./video/video-messages.ts";

/** What the client can do with files once the plug-in `RichMediaMessage` is installed. */
export interface FileOperations
  extends
    Pick<ImageMessageModule, "createImageMessage">,
    Pick<FileMessageModule, "createFileMessage">,
    Pick<VideoMessageModule, "createVideoMessage">,
    Pick<AudioMessageModule, "createAudioMessage"> {}
