import { ElementType } from "./shared-values.ts";

/** Clients can't change what messages of other kinds hold, such as files. */
export const EDITABLE_TYPES = /* @__PURE__ */ listEditableTypes();

/** A function, so that pages leave it out until somebody edits. */
function listEditableTypes(): readonly string[] {
  const isEditable: Readonly<Record<ElementType, boolean>> = {
    [ElementType.MSG_TEXT]: true,
    [ElementType.MSG_CUSTOM]: true,
    [ElementType.MSG_LOCATION]: true,
    [ElementType.MSG_FACE]: true,
    [ElementType.MSG_IMAGE]: false,
    [ElementType.MSG_AUDIO]: false,
    [ElementType.MSG_VIDEO]: false,
    [ElementType.MSG_FILE]: false,
    [ElementType.MSG_MERGER]: false,
    [ElementType.MSG_STREAM]: false,
    [ElementType.MSG_GRP_TIP]: false,
    [ElementType.MSG_GRP_SYS_NOTICE]: false,
  };
  return Object.values(ElementType).filter((type) => isEditable[type]);
}
