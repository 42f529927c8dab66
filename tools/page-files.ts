import { fileURLToPath } from "node:url";
import type { Rolldown } from "vite";

type PageFile = Rolldown.CodeSplittingGroup;
type ModuleGraph = Parameters<Exclude<PageFile["name"], string>>[1];

/** Stays alone: it waits for the first screen, which could never come if it had to wait for the file with this. */
const MAIN = sourcePath("app/main.ts");
/** Every visitor needs it, and what it imports. */
const FIRST_PARTS = ["app/main.ts"];
/** Whoever is logged in and opens a chat needs these, and what they import, though much of it is asked for late. */
const CHAT_PARTS = [
  "app/messaging-login/index.ts",
  "app/screens/home/HomeScreen.vue",
  "app/start-kit.ts",
  "chat-engine/index.ts",
  "QEPKit/index.ts",
  "QEPKit/components/QEPChat/toolbar/MessageInputToolbar.vue",
  "messaging/messages/reaction-requests.ts",
  "messaging/messages/read-receipt-requests.ts",
  "messaging/users/status-requests.ts",
];

/**
 * What is always loaded together lies in one file, which packs far smaller than a hundred little ones. All else is left
 * to the bundler. A module goes into the first of these files that wants it.
 */
export const PAGE_FILES: PageFile[] = [
  pageFile("libraries", FIRST_PARTS, /node_modules/),
  pageFile("start", FIRST_PARTS),
  pageFile("chat-engine", CHAT_PARTS, /src\/(messaging|chat-engine)\//),
  pageFile("chat", CHAT_PARTS),
];

function pageFile(name: string, parts: readonly string[], test?: RegExp): PageFile {
  let modules: Set<string> | undefined;
  return {
    debugName: name,
    test,
    name(id, graph) {
      modules ??= collectModules(parts, graph);
      return modules.has(id) && id !== MAIN ? name : null;
    },
  };
}

/** The parts and all that they import, directly or not, but not what they load later. */
function collectModules(parts: readonly string[], graph: ModuleGraph): Set<string> {
  const modules = new Set(parts.map(sourcePath));
  // A set that grows while it is walked goes on with what was added.
  for (const id of modules) importsOf(id, graph).forEach((imported) => modules.add(imported));
  return modules;
}

function importsOf(id: string, graph: ModuleGraph): readonly string[] {
  const module = graph.getModuleInfo(id);
  if (!module) throw new Error(`The page has no module ${id}; is it still right in page-files.ts?`);

  return module.importedIds;
}

function sourcePath(path: string): string {
  return fileURLToPath(new URL(`../src/${path}`, import.meta.url));
}
