/** Names the build that runs. `version.json` beside the page names the newest one. */
export const BUILD_ID: string = import.meta.env.BUILD_ID ?? "development";
