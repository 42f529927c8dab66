import { readonly, type Ref, ref } from "vue";

interface BusyOperation {
  readonly isBusy: Readonly<Ref<boolean>>;
  run(): Promise<void>;
}

/** Lets a button show that what it has begun is under way. */
export function useBusy(operation: () => Promise<void>): BusyOperation {
  const isBusy = ref(false);

  async function run(): Promise<void> {
    isBusy.value = true;
    try {
      await operation();
    } finally {
      isBusy.value = false;
    }
  }
  return { isBusy: readonly(isBusy), run };
}
