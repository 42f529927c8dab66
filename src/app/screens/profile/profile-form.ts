import type { StoreState } from "#chat-engine";
import { useStoreKey } from "#QEPKit";
import { pick, pickBy } from "es-toolkit";
import { reactive, watch, type Ref } from "vue";

type OwnProfile = StoreState["user"]["userProfile"];

const fieldNames = ["avatar", "nick", "selfSignature", "gender", "birthday"] as const;
export type ProfileFields = Partial<Pick<OwnProfile, (typeof fieldNames)[number]>>;

export interface ProfileForm {
  /** The profile as it is stored. */
  readonly profile: Readonly<Ref<OwnProfile>>;
  readonly fields: ProfileFields;
  /** What to save. */
  copy(): ProfileFields;
  /** Shows what is stored again, except for what the user has changed since the copy was made. */
  settle(saved: ProfileFields): void;
}

/**
 * The fields of the own profile that the user edits. When the stored profile changes meanwhile, such as by
 * another device, only the fields follow that the user has not touched.
 */
export function useProfileForm(): ProfileForm {
  const profile = useStoreKey("user", "userProfile");
  const fields = reactive<ProfileFields>({});
  /** A copy: the stored record is changed in place. */
  let known: ProfileFields = {};

  watch(
    profile,
    () => {
      const stored = pick(profile.value, fieldNames);
      Object.assign(
        fields,
        pickBy(stored, (_, name) => fields[name] === known[name]),
      );
      known = stored;
    },
    { immediate: true, flush: "sync" },
  );

  return {
    profile,
    fields,
    copy: () => pickBy(fields, (value) => value !== undefined),
    settle(saved) {
      Object.assign(
        fields,
        pickBy(known, (_, name) => fields[name] === saved[name]),
      );
    },
  };
}
