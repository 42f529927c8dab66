import { FaceDetector, ImageSegmenter } from "@mediapipe/tasks-vision";

import { FaceFinder } from "./face-finder.ts";
import { PersonFinder } from "./person-finder.ts";

export const VisionTaskType = {
  ImageSegmenter: "ImageSegmenter",
  FaceDetector: "FaceDetector",
} as const;
export type VisionTaskType = keyof typeof VisionTaskType;

/** What somebody looks for in a video. */
export interface VisionTask<Result> {
  find(frame: HTMLCanvasElement): Result;
}

/** Beside the page's other run-time modules. */
const FOLDER = "mediapipe";

/**
 * Finds persons and faces in videos. Each kind of task has one engine for the whole page, since an engine takes seconds
 * to begin. They work on the processor: its results are there within the same frame, whatever the graphics card can do.
 */
export class VisionTaskRegistry {
  private static instance: VisionTaskRegistry | undefined;

  readonly visionWasm: Parameters<typeof ImageSegmenter.createFromOptions>[0];
  /** The kinds of tasks that can begin at once. */
  readonly models = new Set<VisionTaskType>();

  private persons: Promise<ImageSegmenter> | undefined;
  private faces: Promise<FaceDetector> | undefined;
  private readonly videos = new WeakMap<VisionTask<unknown>, HTMLCanvasElement>();
  /** What was found in the present frame. */
  private readonly results = new Map<VisionTask<unknown>, unknown>();

  private constructor(private readonly folder: string) {
    this.visionWasm = {
      wasmLoaderPath: `${folder}/vision_wasm_internal.js`,
      wasmBinaryPath: `${folder}/vision_wasm_internal.wasm`,
    };
  }

  /** Only the first call has to say where the engine and the models lie. */
  static async getInstance(assetsPath = ""): Promise<VisionTaskRegistry> {
    this.instance ??= new VisionTaskRegistry(`${assetsPath}/${FOLDER}`);
    return this.instance;
  }

  async preloadModels(types: readonly VisionTaskType[]): Promise<void> {
    if (types.includes(VisionTaskType.ImageSegmenter)) await this.loadPersons();
    if (types.includes(VisionTaskType.FaceDetector)) await this.loadFaces();
  }

  register(type: "ImageSegmenter", options: { canvas: HTMLCanvasElement }): Promise<PersonFinder>;
  register(type: "FaceDetector"): Promise<FaceFinder>;
  async register(type: VisionTaskType, options?: { canvas: HTMLCanvasElement }) {
    if (type === VisionTaskType.FaceDetector) return new FaceFinder(await this.loadFaces());
    if (!options) throw new Error("there is no canvas for the masks of persons");
    return new PersonFinder(await this.loadPersons(), options.canvas);
  }

  /** Each frame of the video is drawn on the canvas before anything is looked for in it. */
  setVideo(task: VisionTask<unknown>, video: HTMLCanvasElement): void {
    this.videos.set(task, video);
  }

  /** Looks at the video once in each frame. */
  getResult<Result>(task: VisionTask<Result>): Result {
    if (!this.results.has(task)) {
      const video = this.videos.get(task);
      if (!video) throw new Error("there is no video to look at");
      this.results.set(task, task.find(video));
    }
    return this.results.get(task) as Result;
  }

  /** The next frame begins. */
  resetHashResults(): void {
    this.results.clear();
  }

  private loadPersons(): Promise<ImageSegmenter> {
    this.persons ??= this.load(VisionTaskType.ImageSegmenter, async () => {
      const segmenter = await ImageSegmenter.createFromOptions(this.visionWasm, {
        baseOptions: this.findModel("selfie_segmentation"),
        outputConfidenceMasks: true,
        outputCategoryMask: false,
      });
      segmenter.segment(createEmptyPicture(), () => {});
      return segmenter;
    });
    return this.persons;
  }

  private loadFaces(): Promise<FaceDetector> {
    this.faces ??= this.load(VisionTaskType.FaceDetector, async () => {
      const detector = await FaceDetector.createFromOptions(this.visionWasm, {
        baseOptions: this.findModel("face_detection_short_range"),
      });
      detector.detect(createEmptyPicture());
      return detector;
    });
    return this.faces;
  }

  private async load<Engine>(type: VisionTaskType, create: () => Promise<Engine>): Promise<Engine> {
    const engine = await create();
    this.models.add(type);
    return engine;
  }

  private findModel(name: string) {
    return { modelAssetPath: `${this.folder}/${name}.tflite`, delegate: "CPU" } as const;
  }
}

/** The first picture takes an engine many times as long as all others: better before somebody waits for it. */
function createEmptyPicture(): HTMLCanvasElement {
  return Object.assign(document.createElement("canvas"), { width: 256, height: 192 });
}
