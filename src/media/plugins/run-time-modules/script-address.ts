export const SCRIPT_ENDING = ".js";

/** Where a plug-in finds a script that it loads at run time. */
export function scriptAddress(assetsPath: string, name: string): string {
  return `${assetsPath}/${name}${SCRIPT_ENDING}`;
}
