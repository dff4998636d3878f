import { useAppStore } from "@/core/stores/app";
import { playTone } from "../shared/tones";
import { noticeTag } from "./useCaseOpening";
import type { Console } from "./state";

/** How the console calls its operator, as loud as he likes it. */
export function makeBell({ state }: Console) {
  const org = useAppStore().currentOrg.id;
  let lastSound = 0;

  return {
    sound(tone: string) {
      lastSound = Date.now();
      if (!state.preferences.muteSound) playTone(tone, state.preferences.soundVolume);
    },
    lastSound: () => lastSound,
    /** Options that all desktop notices about a case have in common. */
    notice: (caseId: string) => ({ tag: noticeTag(caseId), data: { scope: "supportcenter", org, caseId } }),
  };
}

export type Bell = ReturnType<typeof makeBell>;
