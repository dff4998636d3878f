/*
 * Keeps support channels and cases attached to a working connection after the one they used was
 * deleted. A listener on records gives a WhatsApp channel to another connection as soon as one
 * with the same phone becomes operational. The rule does the same on request for a whole kind of
 * channel: it moves the channels in one transaction, then looks up the active channel of the
 * target, and only then moves the cases in portions. That order matters, because open cases may be
 * handed to the channel that the first step has activated.
 */
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { CaseService } from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { isOperational } from "../../../src/modules/integrations/shared/integrationEnums.ts";
import { phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { SYSTEM_SENDER } from "../../../src/modules/messages/shared/vocabulary.ts";
import { Context } from "../../core/context.ts";
import { followRecords } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { inPortions } from "../../core/pieces.ts";
import { casesOf, channelOf, isActive, isOpen } from "./cases.ts";
import { kindOf } from "./contacts.ts";

const phoneOf = (account?: IntegrationJson): string => phoneDigits(account?.connectionFieldValues?.whatsapp_phone);

/** Who deletes a phone's connection to make it anew goes on there: its customers would write to a number without a channel. */
followRecords((store, { typeName }, { org, id }) => {
  if (typeName !== IntegrationSchema.typeName) return;
  const context = new Context(store, { orgId: org });
  const accounts = context.records(IntegrationSchema);
  const account = accounts.find(id);
  const phone = phoneOf(account);
  // An empty phone has to stop here, or it could equal the empty phone of a channel whose
  // connection still exists.
  if (!account || !phone || !isOperational(account)) return;
  const channels = context.records(SupportChannelSchema);
  const active = channels.list({ match: { type: "CHANNEL_WHATSAPP" } }).filter(isActive);
  // A connection that already serves an active channel gets no second one, also when it is saved
  // again later.
  if (active.some(({ integrationId }) => integrationId === id)) return;
  // Only a channel whose connection can no longer be found is a candidate; the phone to compare
  // comes from the hidden, deleted record.
  const left = active.find(({ integrationId: former = "" }) => {
    const [deleted] = former && !accounts.find(former) ? accounts.hidden({ ids: [former] }) : [];
    return phoneOf(deleted?.data as IntegrationJson | undefined) === phone;
  });
  if (left) channels.update(left.id!, { ...left, integrationId: id });
});

/** Moves cases of a deleted connection to another one of the same kind, such as from WhatsApp to WhatsApp. */
rule(CaseService.method.moveFromDeletedIntegration, async ({ toIntegrationId = "" }, context) => {
  const integrations = context.records(IntegrationSchema);
  // Kinds are compared through kindOf, so channels of the official and the unofficial WhatsApp can
  // replace each other.
  const kind = kindOf(integrations.get(toIntegrationId).channel);
  // An empty id and the system sender's id never had a connection to lose, so they don't count as
  // gone.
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
      // The first active channel that moves takes the place, and later ones arrive inactive. With
      // two active channels and a free target, one stays active, the other doesn't, and
      // movedChannels is 2.
      isTaken ||= isActive(channel);
      movedChannels++;
    }
  });
  // The active channel of the new connection gets the cases, so that the customer's next message finds his conversation.
  const taker = channels.list({ match: { integrationId: toIntegrationId } }).find(isActive);
  const hasNoChannel = (id = "") => !isActive(channelOf(context, id) ?? { active: false });
  // Taken from the cases themselves, this also finds deleted connections to which no channel
  // refers.
  const gone = [...casesOf(context).countValues({ fieldName: "integrationId" }).keys()].filter(isGone);
  for (const integrationId of gone) {
    const ids = casesOf(context)
      .list({ match: { integrationId, channelOrigin: kind } })
      .map(({ id }) => id!);
    await inPortions(
      ids,
      (id) => {
        // The ids were collected before the portions ran, so each case is read again and skipped
        // if it has vanished or changed its connection meanwhile.
        const item = casesOf(context).find(id);
        if (!item || item.integrationId !== integrationId) return;
        // Closed cases, and open ones whose channel is still active, change only their connection
        // and keep their channel. The Set keeps the taker from being listed twice.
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
