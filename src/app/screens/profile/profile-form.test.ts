/*
 * Checks how the form merges a changed stored profile with what the user has edited. The tests
 * update the store that the form watches and read the fields right afterwards, which works because
 * the form's watcher runs synchronously.
 */
import { QEPStore } from "#chat-engine";
import { sampleProfile } from "#chat-engine/testing";
import { beforeEach, expect, test } from "vitest";
import { effectScope } from "vue";

import { useProfileForm } from "./profile-form.ts";

const store = QEPStore.getInstance();
const stored = sampleProfile("alice", { nick: "Alice", selfSignature: "hello", birthday: 0 });

// Each test gets a fresh copy, so that changing the record in place leaves the sample as it is.
beforeEach(() => store.update("user", "userProfile", { ...stored }));

function openForm() {
  // The scope holds the form's watcher without a component. Vue's run gives undefined only for a
  // stopped scope, hence the assertion.
  return effectScope().run(useProfileForm)!;
}

test("a profile that changes while somebody edits leaves alone what they have typed", () => {
  const { fields } = openForm();
  fields.nick = "Alicia";
  // As the messaging client does: the same record with other values.
  const profile = store.getData("user", "userProfile");
  store.update("user", "userProfile", Object.assign(profile, { nick: "Al", avatar: "new.png" }));

  expect(fields).toMatchObject({ nick: "Alicia", avatar: "new.png", selfSignature: "hello" });
});

test("an emptied text is saved, and what is typed meanwhile stays", () => {
  const { fields, copy, settle } = openForm();
  fields.selfSignature = "";
  const saved = copy();
  expect(saved).toMatchObject({ nick: "Alice", selfSignature: "", birthday: 0 });

  store.update("user", "userProfile", { ...stored, ...saved });
  fields.nick = "typed while it is saved";
  settle(saved);
  expect(fields).toMatchObject({ nick: "typed while it is saved", selfSignature: "" });
});
