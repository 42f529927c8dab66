import { LatestCall } from "#common";
import { showFailure } from "#QEPKit";
import { ref, type Ref } from "vue";

import { uploadAvatar } from "../../account/account-service.ts";
import { translate } from "../../languages/translate.ts";
import { toAvatar } from "./avatar-pictures.ts";

export interface PhotoUpload {
  readonly isUploading: Readonly<Ref<boolean>>;
  start(photo: File): Promise<void>;
  /** Another picture was chosen. */
  cancel(): void;
  /** Answers whether the picture that was chosen last can be saved. If not, the user has read why. */
  settled(): Promise<boolean>;
}

/** The own photo on its way to the service. It belongs to the form: its sheet may be closed meanwhile. */
export function usePhotoUpload(takeAddress: (address: string) => void): PhotoUpload {
  const uploads = new LatestCall();
  const isUploading = ref(false);
  const waiting: ((canBeSaved: boolean) => void)[] = [];

  function settle(canBeSaved: boolean): void {
    isUploading.value = false;
    for (const goOn of waiting.splice(0)) goOn(canBeSaved);
  }

  return {
    isUploading,
    async start(photo) {
      const isChosen = uploads.begin();
      isUploading.value = true;
      try {
        const address = await uploadAvatar(await toAvatar(photo));
        if (!isChosen()) return;
        takeAddress(address);
        settle(true);
      } catch (error) {
        if (!isChosen()) return;
        showFailure(error, translate("Profile.头像上传失败"));
        settle(false);
      }
    },
    cancel() {
      uploads.cancel();
      settle(true);
    },
    async settled() {
      return !isUploading.value || new Promise((resolve) => waiting.push(resolve));
    },
  };
}
