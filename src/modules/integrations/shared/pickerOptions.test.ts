/*
 * Runs automaticChoice over a table of connection lists. Each row gives the list, the current
 * choice, a preferred id and the id expected back, where undefined means that nothing is put into
 * the field.
 */
import { expect, it } from "vitest";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { automaticChoice } from "./pickerOptions";
import { SYSTEM_SENDER } from "./systemSender";

/**
 * `more` is spread last, so a row can override the connected status or add members such as
 * isDefault.
 */
const on = (id: string, more: IntegrationJson = {}): IntegrationJson => ({
  id,
  status: "INTEGRATION_STATUS_CONNECTED",
  ...more,
});
const off = on("fora", { status: "INTEGRATION_STATUS_ERROR" });
const usual = on("padrao", { isDefault: true });

// In the row with "fora" the chosen connection is down but still in the list, so undefined comes
// back although `usual` works. "excluida" is in the list no more, so the default one takes over.
it.each([
  ["the default one", [on("a"), usual], undefined, undefined, "padrao"],
  ["the preferred one before it", [on("a"), usual], undefined, "a", "a"],
  ["the only one", [on("a")], undefined, undefined, "a"],
  ["none of two", [on("a"), on("b")], undefined, undefined, undefined],
  [
    "none that is switched off",
    [on("a", { activationStatus: "INTEGRATION_ACTIVATION_STATUS_INACTIVE" })],
    undefined,
    undefined,
    undefined,
  ],
  ["nothing in the place of one that is down for a moment", [off, usual], "fora", undefined, undefined],
  ["another for one that was deleted", [on("a"), usual], "excluida", undefined, "padrao"],
  [
    "the system's sender where no mailbox is the usual one",
    [on("a"), on("b"), SYSTEM_SENDER],
    undefined,
    undefined,
    SYSTEM_SENDER.id,
  ],
] as const)("chooses %s", (_, found, chosen, preferred, expected) => {
  expect(automaticChoice(found, chosen, preferred)).toBe(expected);
});
