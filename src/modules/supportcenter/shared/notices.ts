/** Clicks on notices of conversations: the console that is open answers them. */
import type { NotificationClick } from "@/core/module";

type Take = (action: string, caseId: string) => unknown;
let taker: Take | undefined;

export function takeNotices(take: Take): () => void {
  taker = take;
  return () => {
    if (taker === take) taker = undefined;
  };
}

/** True when the click was one of ours. Without an open console its page opens first. */
export async function answerNotice({ action = "", data }: NotificationClick): Promise<boolean> {
  const caseId = String(data?.caseId ?? "");
  if (data?.scope !== "supportcenter" || !caseId) return false;
  const { useAppStore } = await import("@/core/stores/app");
  if (data.org && data.org !== useAppStore().currentOrg.id) return false;
  if (!taker) return false;
  await taker(action, caseId);
  return true;
}
