import { type Ref, ref } from "vue";

/** The lines above the fields of a sign-in page. */
export interface Messages {
  errorMsg: Ref<string[]>;
  successMsg: Ref<string[]>;
  resetMessages(): void;
}

export function useMessages(): Messages {
  const errorMsg = ref<string[]>([]);
  const successMsg = ref<string[]>([]);
  function resetMessages() {
    errorMsg.value = [];
    successMsg.value = [];
  }
  return { errorMsg, successMsg, resetMessages };
}
