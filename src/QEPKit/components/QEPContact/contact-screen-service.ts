import {
  KitConstants,
  QEPCore,
  QEPStore,
  type CallableService,
  type ServiceCallback,
} from "#chat-engine";

const { SERVICE } = KitConstants.QEPContact;

export interface FriendChoiceRequest {
  readonly title?: string;
  /** Exactly one friend is wanted. */
  readonly isRadio?: boolean;
}

/** Lets every part of the app ask the user to choose friends. The contact screens show the picker. */
export class ContactScreenService implements CallableService {
  private static instance: ContactScreenService | undefined;

  readonly constants = KitConstants;
  /** By method, what the last call of it brought. */
  readonly onCallParamsMap = new Map<string, unknown>();
  readonly onCallCallbackMap = new Map<string, ServiceCallback | undefined>();

  constructor() {
    QEPCore.getInstance().registerService(SERVICE.NAME, this);
  }

  static getInstance(): ContactScreenService {
    return (this.instance ??= new ContactScreenService());
  }

  async onCall(method: string, params?: unknown, callback?: ServiceCallback): Promise<void> {
    this.onCallParamsMap.set(method, params);
    this.onCallCallbackMap.set(method, callback);

    if (method === SERVICE.METHOD.SELECT_FRIEND) {
      QEPStore.getInstance().update("custom", "isShowSelectFriendComponent", true);
    }
  }

  getOnCallParams(method: string): unknown {
    return this.onCallParamsMap.get(method);
  }

  getOnCallCallback(method: string): ServiceCallback | undefined {
    return this.onCallCallbackMap.get(method);
  }
}

ContactScreenService.getInstance();
