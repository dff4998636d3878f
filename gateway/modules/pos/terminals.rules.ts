/** Tills, and the series of their NFC-e. */
import { TerminalSchema, TerminalService } from "#schema/terminal/terminal_pb.js";
import { findDevice } from "../../core/access/devices.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { ownTerminal } from "./shared/terminals.ts";

// An omitted serie counts as 0 and is stored as such. Here the till is named by id, so it need not
// be the one of the calling device.
rule(TerminalService.method.setNfceSeries, ({ id = "", serie = 0 }, context) => {
  const terminals = context.records(TerminalSchema);
  return { terminal: terminals.update(id, { ...terminals.get(id), serieNfce: serie }) };
});

rule(TerminalService.method.getOwn, (_request, context) => ({ terminal: ownTerminal(context) }));

/**
 * The device comes from the session and not from the request, so a caller can act only for the one
 * he signed in on.
 */
function demandDevice({ caller }: Context): string {
  const { deviceId } = caller.session ?? {};
  if (!deviceId) throw invalid("Este acesso não informa o aparelho. Entre de novo neste caixa.");
  return deviceId;
}

rule(TerminalService.method.chooseOwn, ({ id = "" }, context) =>
  context.transaction(() => {
    const deviceId = demandDevice(context);
    const terminals = context.records(TerminalSchema);
    const [chosen, own] = [terminals.get(id), ownTerminal(context)];
    // Choosing the till that the device already has writes nothing.
    if (own?.id === id) return { terminal: own };
    // The former till lets go of the device before the chosen one takes it, in one transaction, so
    // a failure can't leave the device with both or neither.
    if (own) terminals.update(own.id!, { ...own, deviceId: "" });
    return { terminal: terminals.update(id, { ...chosen, deviceId }) };
  }),
);

rule(TerminalService.method.setOwnNfceSeries, ({ serie = 0 }, context) =>
  context.transaction(() => {
    const deviceId = demandDevice(context);
    const terminals = context.records(TerminalSchema);
    const own = ownTerminal(context);
    if (own) return { terminal: terminals.update(own.id!, { ...own, serieNfce: serie }) };
    // A device without a till gets one, named by its alias, else its name, else "Caixa", cut to 60
    // characters.
    const { alias, name } = findDevice(context.store, context.user.id!, deviceId) ?? {};
    return {
      terminal: terminals.create({ nome: (alias || name || "Caixa").slice(0, 60), deviceId, serieNfce: serie }),
    };
  }),
);
