import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { CaseService } from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { SYSTEM_SENDER } from "../../../src/modules/messages/shared/vocabulary.ts";
import { rule } from "../../core/rules.ts";
import { inPortions } from "../../core/pieces.ts";
import { casesOf, channelOf, isActive, isOpen } from "./cases.ts";
import { kindOf } from "./contacts.ts";

/** Moves cases of a deleted connection to another one of the same kind, such as from WhatsApp to WhatsApp. */
rule(CaseService.method.moveFromDeletedIntegration, async ({ toIntegrationId = "" }, context) => {
  const integrations = context.records(IntegrationSchema);
  const kind = kindOf(integrations.get(toIntegrationId).channel);
  const isGone = (id = "") => Boolean(id) && id !== SYSTEM_SENDER.id && !integrations.find(id);
  const channels = context.records(SupportChannelSchema);
  // Only one active channel can use a connection.
  let isTaken = channels.list({ match: { integrationId: toIntegrationId } }).some(isActive);
  let [movedCases, movedChannels] = [0, 0];
  context.transaction(() => {
    for (const channel of channels
      .list()
      .filter(({ type, integrationId }) => kindOf(type) === kind && isGone(integrationId))) {
      channels.update(channel.id!, {
        ...channel,
        integrationId: toIntegrationId,
        active: isActive(channel) && !isTaken,
      });
      isTaken ||= isActive(channel);
      movedChannels++;
    }
  });
  // The active channel of the new connection gets the cases, so that the customer's next message finds his conversation.
  const taker = channels.list({ match: { integrationId: toIntegrationId } }).find(isActive);
  const hasNoChannel = (id = "") => !isActive(channelOf(context, id) ?? { active: false });
  const gone = [...casesOf(context).countValues({ fieldName: "integrationId" }).keys()].filter(isGone);
  for (const integrationId of gone) {
    const ids = casesOf(context)
      .list({ match: { integrationId, channelOrigin: kind } })
      .map(({ id }) => id!);
    await inPortions(
      ids,
      (id) => {
        const item = casesOf(context).find(id);
        if (!item || item.integrationId !== integrationId) return;
        const moves = taker && isOpen(item) && hasNoChannel(item.channelId);
        const place = moves
          ? { channelId: taker.id, channels: [...new Set([...(item.channels ?? []), taker.id!])] }
          : {};
        casesOf(context).update(id, { ...item, ...place, integrationId: toIntegrationId }, { version: false });
        movedCases++;
      },
      (turn) => context.transaction(turn),
    );
  }
  return { movedCases, movedChannels };
});
