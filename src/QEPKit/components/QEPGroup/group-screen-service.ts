/*
 * Registers one shared object with the core in two roles: as the service that opens the group
 * panels and as the provider of an item for the chat header. A service call is kept by its method
 * and then raises a flag in the "group" store; for management and member selection it also starts
 * loading the group. A click on the header item goes back through the core into the same service
 * call, so both ways of opening management leave the same state. Importing the module is enough to
 * register all this, since its last statement builds the instance.
 */
import {
  KitConstants,
  QEPCore,
  QEPGroupService,
  QEPStore,
  type CallableService,
  type ExtensionItem,
  type ExtensionProvider,
  type ServiceCallback,
} from "#chat-engine";

import { moreIcon } from "../../assets/icons/common.ts";
import { translate } from "../../shared/translate.ts";
import { loadManageGroupPanel } from "./management/load-panel.ts";

const { SERVICE } = KitConstants.QEPGroup;
const { CREATE_GROUP, OPEN_GROUP_MANAGEMENT, SELECT_GROUP_MEMBER } = SERVICE.METHOD;
const { EXT_ID: CHAT_HEADER } = KitConstants.QEPChat.EXTENSION.CHAT_HEADER;

const CHAT_HEADER_WEIGHT = 100;

/** Opens the group panels for every part of the app. Each panel reads here what it was opened with. */
export class GroupScreenService implements CallableService, ExtensionProvider {
  private static instance: GroupScreenService | undefined;

  readonly constants = KitConstants;
  /** By method, what the last call of it brought. */
  readonly onCallParamsMap = new Map<string, unknown>();
  readonly onCallCallbackMap = new Map<string, ServiceCallback | undefined>();

  private readonly core = QEPCore.getInstance();

  /**
   * Building the object registers it, so a second "new" would register again; getInstance keeps it
   * to one.
   */
  constructor() {
    this.core.registerService(SERVICE.NAME, this);
    this.core.registerExtension(CHAT_HEADER, this);
  }

  static getInstance(): GroupScreenService {
    return (this.instance ??= new GroupScreenService());
  }

  onCall(method: string, params?: unknown, callback?: ServiceCallback): void {
    // Both are stored before a flag is raised, so whoever reacts to the flag finds the params and
    // callback of this call. A call without a callback overwrites the earlier one with undefined.
    this.onCallParamsMap.set(method, params);
    this.onCallCallbackMap.set(method, callback);

    const store = QEPStore.getInstance();
    if (method === CREATE_GROUP) {
      store.update("group", "isShowCreateComponent", true);
    } else if (method === OPEN_GROUP_MANAGEMENT) {
      // Not awaited: the flag below is raised in the same turn, and openGroup catches a failed
      // switch itself.
      void openGroup(params);
      store.update("group", "isShowManageComponent", true);
    } else if (method === SELECT_GROUP_MEMBER) {
      void openGroup(params);
      store.update("group", "isShowSelectComponent", true);
    }
  }

  onGetExtension(extensionID: string): ExtensionItem[] {
    // Other extension points get an empty list.
    if (extensionID !== CHAT_HEADER) return [];
    return [
      {
        weight: CHAT_HEADER_WEIGHT,
        icon: moreIcon,
        text: translate("更多"),
        data: {},
        listener: {
          onClicked: (params: unknown) => this.groupManage(params),
          onApproached: prepareManagement,
        },
      },
    ];
  }

  groupManage(params: unknown): void {
    this.core.callService({
      serviceName: SERVICE.NAME,
      method: OPEN_GROUP_MANAGEMENT,
      params,
      callback: () => {},
    });
  }

  getOnCallParams(method: string): unknown {
    return this.onCallParamsMap.get(method);
  }

  getOnCallCallback(method: string): ServiceCallback | undefined {
    return this.onCallCallbackMap.get(method);
  }
}

/**
 * Loads the panel's code ahead of a click. A failure is only logged, because the user hasn't
 * opened anything yet.
 */
async function prepareManagement(): Promise<void> {
  try {
    await loadManageGroupPanel();
  } catch (error) {
    console.debug("GroupScreenService: the panel is loaded when it is opened.", error);
  }
}

/** The panel is there at once and shows each part of the group as it comes. */
async function openGroup(params: unknown): Promise<void> {
  // Params may be missing or null; the empty object keeps the destructuring from throwing.
  const { groupID = "" } = (params ?? {}) as { readonly groupID?: string };
  try {
    await QEPGroupService.getInstance().switchGroup(groupID);
  } catch (error) {
    console.warn(`GroupScreenService: the group ${groupID} could not be loaded.`, error);
  }
}

GroupScreenService.getInstance();
