import { agrees } from "./agrees";
import { $confirm } from "./index";
import type { Work } from "./useWork";

/**
 * Asks before a webhook address is renewed. Such addresses need no sign-in, so whoever has seen one can use it, even after he has left the
 * company. `after` says who must be given the new one.
 */
export async function renewsAddress(work: Work, after: string, renew: () => Promise<unknown>): Promise<void> {
  const question = `O endereço de agora deixa de funcionar. ${after}`;
  const options = { confirmButtonText: "Trocar", cancelButtonText: "Manter", type: "warning" as const };
  if (await agrees($confirm(question, "Trocar o endereço?", options)))
    await work.run(renew, { done: "O endereço foi trocado." });
}
