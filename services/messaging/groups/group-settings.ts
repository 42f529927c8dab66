import { mapValues } from "es-toolkit";

import { readName } from "#common";
import {
  InviteOption,
  JoinOption,
  type Flag,
  type ChangedGroupSettings,
  type GroupSettings,
  type OnOff,
} from "#messaging/protocol";
import { isOneOf, isOptional, isShortText, type Check } from "../../requests/request-checks.ts";
import { isFieldList, mergeFields } from "./custom-fields.ts";
import type { Group } from "./groups.ts";

const isJoinOption = isOneOf(...Object.values(JoinOption));
const isInviteOption = isOneOf(...Object.values(InviteOption));

/** What people settle of a group. The screens tell only of the first change, so the order matters. */
const GROUP_SETTINGS: { readonly [Name in keyof GroupSettings]: Line<GroupSettings[Name]> } = {
  Name: {
    field: "name",
    check: isShortText,
    told: "GroupName",
    by: "all",
    keep: readName,
    tell: readName,
  },
  Notification: { field: "notice", check: isShortText, told: "GroupNotification", by: "all" },
  Introduction: { field: "introduction", check: isShortText, told: "GroupIntroduction", by: "all" },
  FaceUrl: { field: "avatar", check: isShortText, told: "GroupFaceUrl", by: "all" },
  ShutUpAllMember: {
    field: "isMuted",
    check: isOneOf<OnOff>("On", "Off"),
    told: "ShutupAll",
    by: "managers",
    keep: flagOf,
    tell: flagOf,
  },
  ApplyJoinOption: {
    field: "joinOption",
    check: isJoinOption,
    told: "ApplyJoinOption",
    by: "managers",
  },
  InviteJoinOption: {
    field: "inviteOption",
    check: isInviteOption,
    told: "InviteJoinOption",
    by: "managers",
  },
  AppDefinedData: {
    field: "customFields",
    check: isFieldList,
    told: "MsgAppDefinedData",
    by: "all",
    keep: (changed, fields: string) => mergeFields(fields, changed),
  },
};

type Line<Value> = {
  /** What may come from outside. */
  readonly check: Check<Value>;
  /** Who may change it: whoever may edit the profile, or only the owner and the admins. */
  readonly by: "all" | "managers";
  /** Its name in the tip that tells members of a change. */
  readonly told: keyof ChangedGroupSettings;
  readonly tell?: (value: Value) => unknown;
} & (
  | { readonly field: FieldFor<Value>; readonly keep?: undefined }
  | {
      readonly field: keyof Group;
      /** Makes of it what the group keeps, given what is there. */
      readonly keep: (value: Value, known: never) => Group[keyof Group];
    }
);

/** The fields that keep such a value as it comes. */
type FieldFor<Value> = {
  [Field in keyof Group]: Value extends Group[Field] ? Field : never;
}[keyof Group];

type Request = Partial<GroupSettings>;

export const SETTING_CHECKS = mapValues(GROUP_SETTINGS, ({ check }) =>
  isOptional<unknown>(check),
) as { readonly [Name in keyof GroupSettings]: Check<GroupSettings[Name] | undefined> };

/** The group as the request wants it. */
export function changeSettings(group: Group, request: Request): Group {
  const changes = listChanges(request).map(([{ field, keep }, value]) => [
    field,
    keep ? keep(value, group[field] as never) : value,
  ]);
  return { ...group, ...Object.fromEntries(changes) };
}

/** The same for a tip. */
export function describeChanges(request: Request): Partial<ChangedGroupSettings> {
  const changes = listChanges(request).map(([{ told, tell }, value]) => [
    told,
    tell ? tell(value) : value,
  ]);
  return Object.fromEntries(changes);
}

export function isForManagers(request: Request): boolean {
  return listChanges(request).some(([{ by }]) => by === "managers");
}

function listChanges(request: Request): [Line<unknown>, unknown][] {
  const lines = Object.entries(GROUP_SETTINGS) as [keyof GroupSettings, Line<unknown>][];
  return lines
    .filter(([name]) => request[name] !== undefined)
    .map(([name, line]) => [line, request[name]]);
}

function flagOf(value: OnOff): Flag {
  return value === "On" ? 1 : 0;
}
