import type { ListingErrorJson } from "#schema/marketplace/marketplace_pb.js";
import { $alert } from "@/core/dialogs";

/** What went through and what did not, with the product and the channel's words. */
export const showSummary = (summary: string, errors: readonly ListingErrorJson[] = []): void =>
  void $alert({
    title: "Marketplace",
    text: [summary, ...errors.map(({ produtoNome, message }) => `${produtoNome || "Anúncio"}: ${message}`)].join(
      "\n\n",
    ),
    icon: "error",
  });
