import { QVMRDeviceState, QVMRDeviceType } from "../types/enumerations.ts";
import { QVMRDeviceInfo } from "../types/records.ts";

export interface Device {
  readonly deviceId: string;
  readonly groupId: string;
  readonly kind: string;
  readonly label: string;
}

/** What uses a device of the chosen kind. */
export interface DeviceUser {
  deviceID: string | undefined;
  /** Takes the device at once, or with the next start. */
  switchTo(deviceID: string): Promise<void>;
}

interface DeviceKind {
  readonly type: QVMRDeviceType;
  readonly user: DeviceUser;
  /** Devices have names once the page may use one: whoever may ask, asks the user for that. */
  list(mayAsk: boolean): Promise<readonly Device[]>;
}

type Tell = (deviceID: string, type: QVMRDeviceType, state: QVMRDeviceState) => void;

/** What the system calls the device that it has chosen itself. */
const SYSTEM_CHOICE = "default";

/** Which cameras, microphones or speakers there are, and which one is in use. */
export class DeviceChoice {
  private devices: readonly Device[] = [];
  /** Nothing until the first list. */
  private current: Device | undefined;
  /** By the user. Nothing while the system's choice will do. */
  private chosenID: string | undefined;

  constructor(
    private readonly kind: DeviceKind,
    private readonly tell: Tell,
  ) {}

  /** The first list also chooses a device, unless one is in use. */
  async list(): Promise<QVMRDeviceInfo[]> {
    this.devices = await this.kind.list(true);
    const usual = findUsual(this.devices);
    if (!this.current && usual?.deviceId) {
      this.current = usual;
      await this.kind.user.switchTo(usual.deviceId);
    }
    return this.devices.map((device) => ({ ...device, deviceName: device.label }));
  }

  /** False is the answer to an empty ID. */
  async choose(deviceID: string): Promise<false | undefined> {
    if (!deviceID) return false;

    await this.kind.user.switchTo(deviceID);
    this.chosenID = deviceID === SYSTEM_CHOICE ? undefined : deviceID;
    this.current = this.devices.find(({ deviceId }) => deviceId === deviceID);
    return undefined;
  }

  getCurrent(): QVMRDeviceInfo {
    const { deviceId, label, kind, groupId } = this.current ?? new QVMRDeviceInfo();
    return new QVMRDeviceInfo(deviceId, label, kind, label, groupId);
  }

  /** The media client has begun to use the device. */
  handleActive(device: Device): void {
    this.kind.user.deviceID = device.deviceId;
    this.current = device;
    this.tell(device.deviceId, this.kind.type, QVMRDeviceState.QVMRDeviceStateActive);
  }

  /** Devices of this or another kind have come or gone. Nobody is asked for anything because of that. */
  async handleDevicesChanged(): Promise<void> {
    const devices = await this.kind.list(false);
    const change = findChange(this.devices, devices);
    if (change) this.tell(change.device.deviceId, this.kind.type, change.state);

    const isThere = (id: string) => devices.some(({ deviceId }) => deviceId === id);
    // Sound follows the system's choice, such as a new headset, until the user has chosen; a camera stays until it is gone.
    const isCamera = this.kind.type === QVMRDeviceType.QVMRDeviceTypeCamera;
    const isKept = isCamera
      ? !this.current || isThere(this.current.deviceId)
      : this.chosenID !== undefined && isThere(this.chosenID);
    if (!isKept) await this.takeUsual(devices);
    this.devices = devices;
  }

  private async takeUsual(devices: readonly Device[]): Promise<void> {
    const usual = findUsual(devices);
    if (!usual?.deviceId || isSame(usual, this.current)) return;

    await this.kind.user.switchTo(usual.deviceId);
    this.chosenID = undefined;
    this.handleActive(usual);
  }
}

function findUsual(devices: readonly Device[]): Device | undefined {
  return devices.find(({ deviceId }) => deviceId === SYSTEM_CHOICE) ?? devices[0];
}

/** "default" may stand for another device than before: only all three together tell. */
function isSame(device: Device, other: Device | undefined): boolean {
  return (
    device.deviceId === other?.deviceId &&
    device.groupId === other.groupId &&
    device.label === other.label
  );
}

/** Devices without an ID aren't shown to the page yet. */
function findChange(before: readonly Device[], now: readonly Device[]) {
  if (before.length === now.length) return undefined;

  const isRemoved = before.length > now.length;
  const [more, fewer] = isRemoved ? [before, now] : [now, before];
  const device = more.find(
    ({ deviceId }) => deviceId && fewer.every((other) => other.deviceId !== deviceId),
  );
  const { QVMRDeviceStateRemove, QVMRDeviceStateAdd } = QVMRDeviceState;
  return device && { device, state: isRemoved ? QVMRDeviceStateRemove : QVMRDeviceStateAdd };
}
