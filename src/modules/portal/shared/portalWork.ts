import { useWork, type Work } from "@/core/dialogs/useWork";
import { usePortalMessageStore } from "./portalMessage";

/** `useWork` for what portals tell in their own message: its title is what did not work. */
export function usePortalWork(heading: string): Work {
  const work = useWork(heading, "inPlace");
  const { run } = work;
  work.run = async (step, { title = heading, ...options } = {}) => {
    const isDone = await run(step, { failed: "Tente novamente em instantes.", ...options });
    if (work.failure) void usePortalMessageStore().show({ type: "danger", title, message: work.failure });
    return isDone;
  };
  return work;
}
