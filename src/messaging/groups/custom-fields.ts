/*
 * Renames custom fields between the service's form and the client's; a list missing from the
 * service is read as empty.
 */
import type { KeyValue } from "../protocol/index.ts";
import type { CustomField } from "../records.ts";

export function fromWireCustomFields(fields: readonly KeyValue[] = []): CustomField[] {
  return fields.map(({ Key: key, Value: value }) => ({ key, value }));
}

export function toWireCustomFields(fields: readonly CustomField[]): KeyValue[] {
  return fields.map(({ key, value }) => ({ Key: key, Value: value }));
}
