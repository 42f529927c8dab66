import type { CloudOperations } from "./media-bridge.ts";

const LOCAL_VIEWS = "pusher-container";
const REMOTE_VIEWS = "player-container";

/** Which argument names the view, and whose views may be meant. */
const VIEW_ARGUMENTS: {
  readonly [Name in keyof CloudOperations]?: { readonly place: number; readonly className: string };
} = {
  updateLocalView: { place: 0, className: LOCAL_VIEWS },
  startScreenCapture: { place: 0, className: LOCAL_VIEWS },
  startRemoteView: { place: 1, className: REMOTE_VIEWS },
  updateRemoteView: { place: 1, className: REMOTE_VIEWS },
};

/**
 * Puts the page's elements where a media method's arguments name their IDs. A remote user's view has the user's ID, and
 * a user may be called like any other element: so each side is only looked for among its own views.
 */
export function replaceViews(method: keyof CloudOperations, args: unknown): unknown {
  if (!Array.isArray(args)) return args;

  const view = method === "startLocalPreview" ? placeOfPreview(args) : VIEW_ARGUMENTS[method];
  const ids: unknown = view && args[view.place];
  if (!view || typeof ids !== "string") return args;
  return args.with(view.place, findViews(ids, view.className));
}

/** The side of the camera may stand before the view. */
function placeOfPreview(args: readonly unknown[]): { place: number; className: string } {
  return { place: args.length - 1, className: LOCAL_VIEWS };
}

function findViews(ids: string, className: string): Element[] {
  const wanted = ids.split(",");
  return [...document.getElementsByClassName(className)].filter(({ id }) => wanted.includes(id));
}
