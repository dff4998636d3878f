/** Which of the company's AI connections answers: one choice for the whole application, until the company changes. */
import { ref, shallowRef, watch } from "vue";
import { ChatService as calls } from "#schema/ai/chat/chat_calls.js";
import type { AvailableModelJson } from "#schema/ai/chat/chat_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { useAppStore } from "@/core/stores/app";

const options = shallowRef<AvailableModelJson[]>([]);
const selectedId = ref("");
/** True once the company is known to have no AI that could answer. */
const isMissing = ref(false);
let org: string | undefined;
let stop: (() => void) | undefined;

/** The choice of one company is unknown in the next. */
function follow(): void {
  stop ??= watch(
    () => useAppStore().currentOrg?.id,
    (id) => {
      if (org !== undefined && id !== org) [options.value, selectedId.value, isMissing.value] = [[], "", false];
      org = id;
    },
    { immediate: true, flush: "sync" },
  );
}

const select = (id: string): void => void (selectedId.value = id);

async function load(): Promise<void> {
  follow();
  const asked = org;
  const { models = [] } = await new BaseService().call(calls.listAvailableModels, {});
  if (asked !== org) return;
  options.value = models;
  isMissing.value = models.length === 0;
  if (!models.some(({ integrationId }) => integrationId === selectedId.value)) select("");
}

export const useAiModelSelection = () => ({ options, selectedId, isMissing, load, select });

/** What calls to an AI send along; empty: whoever is meant to answer. */
export function getSelectedAiIntegrationId(): string {
  follow();
  return selectedId.value;
}
