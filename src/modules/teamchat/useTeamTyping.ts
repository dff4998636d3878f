import { computed, onScopeDispose, reactive, type Ref } from "vue";
import { typingText } from "../supportcenter/shared/signals";
import { useTeamChat } from "./useTeamChat";

const TYPING_MS = 6000;
const TOLD_EVERY_MS = 3000;

/** Who is writing in the open conversation, and that one writes oneself. */
export function useTeamTyping(id: Ref<string>, isGroup: Ref<boolean>) {
  const { service } = useTeamChat();
  const typists = reactive(new Map<string, { name: string; until: number }>());
  const names = computed(() => [...typists.values()].map(({ name }) => ({ nome: name })));
  const typing = computed(() => typingText(names.value, isGroup.value)?.texto ?? "");

  const clock = setInterval(() => {
    for (const [userId, { until }] of typists) if (until < Date.now()) typists.delete(userId);
  }, 1000);
  onScopeDispose(() => clearInterval(clock));

  let toldAt = 0;
  function tellTyping() {
    if (Date.now() - toldAt < TOLD_EVERY_MS || !id.value) return;
    toldAt = Date.now();
    void service.tellTyping(id.value).catch(() => undefined);
  }

  return {
    typing,
    tellTyping,
    begins: (userId: string, name = "") => void typists.set(userId, { name, until: Date.now() + TYPING_MS }),
    ends: (userId: string) => void typists.delete(userId),
    nobody: () => typists.clear(),
  };
}
