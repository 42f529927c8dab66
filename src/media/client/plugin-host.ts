/*
 * Installs a client's plug-ins and runs their start, update and stop. A request enters through
 * `call`, which loads one of the client's own plug-ins if needed, finds it, validates the options
 * and hands over to `startPlugin`, `updatePlugin` or `stopPlugin`. Those merely forward to the
 * plug-in; the wrapper table near the end gives them their turn and their log lines. Turns are
 * kept by group names built from the plug-in's alias and its options, and `clearStarted` uses the
 * same names to reset them.
 */
import { OWN_PLUGINS } from "../plugins/own-plugins.ts";
import { createPluginCore } from "../plugins/plugin-core.ts";
import { validateArgs, type ArgumentRules } from "./calls/argument-check.ts";
import { apiCallLog } from "./calls/call-log.ts";
import { wrapMethods, type WrapperTable } from "./calls/method-wrappers.ts";
import { ApiCallStateMachine } from "./calls/operation-queue.ts";
import { asStartOperation, asStopOperation, asUpdateOperation } from "./calls/operations.ts";
import { ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import { deepClone, deepMerge } from "../base/object-copies.ts";
import {
  PluginStartKVKey,
  PluginStopKVKey,
  PluginUpdateKVKey,
} from "../base/reports/counter-keys.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { Plugin, PluginClass } from "../plugins/plugin.ts";
import type { QVMR } from "./media-client.ts";

type Phase = "start" | "update" | "stop";
type PluginCall = [plugin: Plugin, options?: unknown];

/** Stands for all running uses of one plug-in. */
const ALL_GROUPS = "*";

/** The plug-ins of a client, and the way to them. */
export class PluginHost {
  readonly plugins = new Map<string, Plugin>();
  readonly _log: ScopedLogger;
  /**
   * A finished load stays here, so presence means that the plug-in has been asked for; a failed
   * one is taken out again.
   */
  private readonly loads = new Map<string, Promise<void>>();
  private isDestroyed = false;

  constructor(
    private readonly client: QVMR,
    private readonly assetsPath: string | undefined,
  ) {
    this._log = client._log;
  }

  /** Once for each name: a second plug-in of that name answers the first. */
  install(PluginClass: PluginClass, assetsPath = this.assetsPath): Plugin {
    const { client } = this;
    const { Name: name, autoStart } = PluginClass;
    const installed = this.plugins.get(name);
    if (installed) {
      this._log.warn("duplicate install plugin", name);
      return installed;
    }

    const core = createPluginCore(client, assetsPath, (stopped, group) =>
      this.clearStarted(stopped, group),
    );
    const plugin = new PluginClass(core);
    // The screens' framework must leave it alone: a watched plug-in could not use the browser's objects.
    Object.defineProperty(plugin, "__v_skip", { value: true });
    // Must come before the automatic start, which finds the plug-in by its name in this map.
    this.plugins.set(name, plugin);
    if (autoStart) this.call("start", name).catch(() => undefined);
    return plugin;
  }

  has(name: string): boolean {
    return this.plugins.has(name) || OWN_PLUGINS.has(name);
  }

  /** Installs one of the client's own plug-ins. It is loaded only when somebody wants it. */
  load(name: string): Promise<void> {
    const running = this.loads.get(name);
    if (running) return running;

    const load = this.installOwn(name);
    this.loads.set(name, load);
    // The network may be back when the plug-in is wanted again.
    load.catch(() => this.loads.delete(name));
    return load;
  }

  /** Finds the plug-in and checks what it is told, before its operation gets its turn. */
  async call(phase: Phase, name: string, options?: unknown): Promise<unknown> {
    if (!this.plugins.has(name) && OWN_PLUGINS.has(name)) {
      const isUnused = !this.loads.has(name);
      // What is neither loaded nor loading can't be running, so a stop doesn't fetch it. If a load
      // is under way, the stop waits for it.
      if (phase === "stop" && isUnused) return undefined;
      await this.load(name);
    }
    const plugin = this.find(name, `${phase}Plugin`);
    const rules = plugin.getValidateRule(phase) as ArgumentRules;
    validateArgs(this.client, rules, [options], `${phase}Plugin`);
    // The finally part runs after failures too. If the client ends during an operation, `destroy`
    // of the plug-in is called by the host's own `destroy` and again here, so it has to bear a
    // second call.
    try {
      const result: unknown = await this[`${phase}Plugin`](plugin, options);
      // Runs after the wrapped start has resolved, so it is no longer part of that turn; a failed
      // start skips it.
      if (phase === "start") plugin.afterStart?.(options);
      return result;
    } finally {
      // What a plug-in has begun while the client ended would go on for ever.
      if (this.isDestroyed) plugin.destroy?.();
    }
  }

  async startPlugin(plugin: Plugin, options?: unknown): Promise<unknown> {
    return plugin.start(options);
  }

  async updatePlugin(plugin: Plugin, options?: unknown): Promise<unknown> {
    return plugin.update(options);
  }

  async stopPlugin(plugin: Plugin, options?: unknown): Promise<unknown> {
    return plugin.stop(options);
  }

  destroy(): void {
    this.isDestroyed = true;
    for (const plugin of this.plugins.values()) plugin.destroy?.();
    this.plugins.clear();
  }

  private async installOwn(name: string): Promise<void> {
    const PluginClass = await OWN_PLUGINS.get(name)?.();
    // If the client ended during the load, nothing is installed, and `call` then fails in `find`
    // with OPERATION_ABORT.
    if (PluginClass && !this.isDestroyed) this.install(PluginClass);
  }

  private find(name: string, fnName: string): Plugin {
    const plugin = this.plugins.get(name);
    if (!plugin) {
      const message = `plugin ${name} is not found`;
      this._log.error(message);
      throw new RtcError({ code: ErrorCode.OPERATION_ABORT, message, fnName });
    }
    // A plug-in class without `isSupported` counts as supported; just an explicit false refuses.
    if ((plugin.constructor as PluginClass).isSupported?.() === false) {
      const message = `plugin ${name} is not supported`;
      const extraCode = ErrorCodeDictionary.NOT_SUPPORTED_PLUGIN;
      this._log.error(message);
      throw new RtcError({ code: ErrorCode.ENV_NOT_SUPPORTED, extraCode, message, fnName });
    }
    return plugin;
  }

  /** For a plug-in that ended by itself: it can then be started again. */
  private clearStarted(plugin: Plugin, group?: string): void {
    // Without a group, the machines of all groups under the prefix are reset. With alias "mix" and
    // group "a" it is the one named "plugin|mix|a", which may not exist, hence the check in the
    // loop.
    const prefix = getPrefix(plugin);
    const machines =
      group === undefined
        ? ApiCallStateMachine.gets(this, prefix)
        : [ApiCallStateMachine.get(this, prefix + group)];
    for (const machine of machines) if (machine) machine.started = false;
  }
}

const pluginCalls: WrapperTable<PluginHost> = {
  startPlugin: [
    asStartOperation(getGroup),
    apiCallLog({
      getSubject: getName,
      replaceArg: nameInsteadOfPlugin,
      getKVReportKey: ([plugin]) => PluginStartKVKey[plugin.getName()],
      ignoreLog: ([plugin]) => plugin.getName() === "Debug",
      ignoreErrorLog: ([plugin]) => plugin.getName() === "AudioProcessor",
    }),
  ],
  updatePlugin: [
    asUpdateOperation(getGroup, { merge: mergeOptions }),
    apiCallLog({
      getSubject: getName,
      replaceArg: nameInsteadOfPlugin,
      getKVReportKey: ([plugin]) => PluginUpdateKVKey[plugin.getName()],
    }),
  ],
  stopPlugin: [
    asStopOperation(getGroup, ([plugin, options]) =>
      plugin.getGroup(options) === ALL_GROUPS ? getPrefix(plugin) : undefined,
    ),
    apiCallLog({
      getSubject: getName,
      replaceArg: nameInsteadOfPlugin,
      getKVReportKey: ([plugin]) => PluginStopKVKey[plugin.getName()],
    }),
  ],
};
// Works on the prototype, once, when the module loads, so that the calls `call` makes through
// `this` are wrapped as well.
wrapMethods(PluginHost.prototype, pluginCalls);

/**
 * The closing bar keeps aliases apart: "plugin|mix|" is no beginning of "plugin|mixer|a", so
 * resetting or stopping all groups of one alias can't reach the other.
 */
function getPrefix(plugin: Plugin): string {
  return `plugin|${plugin.getAlias()}|`;
}

function getGroup([plugin, options]: PluginCall): string {
  return plugin.disableRandomCall ? "" : getPrefix(plugin) + plugin.getGroup(options);
}

function getName([plugin]: PluginCall): string {
  return plugin.getName();
}

function nameInsteadOfPlugin([plugin]: PluginCall) {
  return { argIndex: 0, value: plugin.getName() };
}

/**
 * Joins an update that still waits with a newer one. The merge goes into a clone, so the object an
 * earlier caller passed in isn't written to; missing options count as an empty object on either
 * side.
 */
function mergeOptions([plugin, waiting]: PluginCall, [, options]: PluginCall): PluginCall {
  return [plugin, deepMerge(deepClone(waiting ?? {}) as object, (options ?? {}) as object)];
}
