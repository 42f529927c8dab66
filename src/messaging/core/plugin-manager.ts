import type { GroupPlugin } from "../groups/index.ts";
import { ChatCore } from "./client-hub.ts";
import { createPluginCore, type PluginCore } from "./plugin-services.ts";

interface PluginParts {
  /** Told at once when the plug-in arrives after the login. */
  handleLoginSuccess?(): void;
}

/** What `use` takes. */
interface PluginObject extends PluginParts {
  readonly name: string;
  install(core: PluginCore, subPlugins: readonly SubPlugin[]): unknown;
  /** A plug-in that has this takes in the sub-plug-ins that come with it. */
  getInstalledSubPlugins?(): readonly string[];
}

/** The one plug-in that works only inside another, which must come in the same call. */
export interface SubPlugin {
  readonly name: typeof SUB_PLUGIN_NAME;
  install?(core: PluginCore, group: GroupPlugin): void;
}

export type ChatPlugin = PluginObject | SubPlugin | (((core: PluginCore) => unknown) & PluginParts);

const SUB_PLUGIN_NAME = "AVChatRoom";

/** Installs each plug-in once and hands it the client's services. */
export class PluginManager {
  private static instance?: PluginManager;

  static getInstance(): PluginManager {
    return (this.instance ??= new PluginManager());
  }

  private readonly builtInNames = new Set<string>();
  private readonly externalNames = new Set<string>();

  installBuiltInPlugin(plugins: ChatPlugin | readonly ChatPlugin[]): void {
    this.installAll(plugins, this.builtInNames);
  }

  installExternalPlugin(plugins: ChatPlugin | readonly ChatPlugin[]): void {
    this.installAll(plugins, this.externalNames);
  }

  /** A new client installs everything anew. */
  clear(): void {
    this.builtInNames.clear();
    this.externalNames.clear();
  }

  private installAll(plugins: ChatPlugin | readonly ChatPlugin[], names: Set<string>): void {
    const list = [plugins].flat() as ChatPlugin[];
    const subPlugins = list.filter(isSubPlugin);
    for (const plugin of list) {
      if (isSubPlugin(plugin) || this.isInstalled(plugin?.name)) continue;

      if (isPluginObject(plugin)) {
        names.add(plugin.name);
        if (plugin.getInstalledSubPlugins) subPlugins.forEach(({ name }) => names.add(name));
        plugin.install(createPluginCore(), plugin.getInstalledSubPlugins ? subPlugins : []);
      } else if (typeof plugin === "function") {
        names.add(plugin.name);
        plugin(createPluginCore());
      } else {
        console.warn('A plugin must either be a function or an object with an "install" function.');
        continue;
      }
      if (ChatCore.store.get("login")?.isLoggedIn) plugin.handleLoginSuccess?.();
    }
  }

  private isInstalled(name: string): boolean {
    return this.builtInNames.has(name) || this.externalNames.has(name);
  }
}

function isSubPlugin(plugin: ChatPlugin): plugin is SubPlugin {
  return plugin?.name === SUB_PLUGIN_NAME;
}

function isPluginObject(plugin: ChatPlugin): plugin is PluginObject {
  return typeof (plugin as Partial<PluginObject> | null)?.install === "function";
}
