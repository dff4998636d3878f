import { agrees } from "./agrees";
import { $confirm } from "./index";
import type { Work } from "./useWork";

/**
 * Addresses at which strangers report without signing in, such as a bank's notices: whoever has read one can use it, also
 * when he works here no more. `after` says who has to get the new one.
 */
export async function renewsAddress(work: Work, after: string, renew: () => Promise<unknown>): Promise<void> {
  const question = `O endereço de agora deixa de funcionar. ${after}`;
  const options = { confirmButtonText: "Trocar", cancelButtonText: "Manter", type: "warning" as const };
  if (await agrees($confirm(question, "Trocar o endereço?", options)))
    await work.run(renew, { done: "O endereço foi trocado." });
}
