/*
 * Lets Ana send campaigns, and customers leave or join them again. Segment and creative are
 * written straight to the store, while the campaign is created and dispatched by calls. Who has
 * left is kept in `gone`, from which each dispatch notes whom it had to reach.
 */
import type { CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { Context } from "../core/context.ts";
import { setSubscription } from "../modules/privacy/shared/subscriptions.ts";
import { campaigns, gone, mailOf } from "./mailings.ts";
import { step } from "./story.ts";
import { customers, ORG, type Customer } from "./town.ts";

const names = Object.keys(customers) as Customer[];

export const sendCampaign = step<object>({
  weight: 2,
  draw: (choice, town) => {
    // The name is dropped; what counts is that somebody still wants campaigns.
    choice.one(names.filter((name) => !gone(town).has(name)));
    return {};
  },
  says: () => "Ana sends a campaign to all customers by mail.",
  take: async (_, town) => {
    const context = new Context(town.store, { orgId: ORG });
    // The number keeps subjects apart, as they serve as keys: `Novidade 1!`, then `Novidade 2!`.
    const subject = `Novidade ${campaigns(town).size + 1}!`;
    // Those who left are listed as well, so leaving them out is up to the dispatch.
    const contacts = names.map((name) => ({ id: name, name, email: mailOf(name), status: "active" }));
    const segment = context.records(SegmentSchema).create({ name: subject, kind: "list", contacts });
    const creative = context.records(CreativeSchema).create({
      name: subject,
      templateType: "email",
      htmlContent: "<p>Oi, {{nome}}</p>",
      textContent: "Oi, {{nome}}",
    });
    const { campaign } = await town.call<{ campaign: CampaignJson }>("Ana", "POST", "/marketing/campaigns", {
      campaign: {
        ...{ name: subject, subject, channel: "email", integrationId: "system_smtp" },
        ...{ segmentId: segment.id, creativeId: creative.id },
      },
    });
    await town.call("Ana", "POST", `/marketing/campaigns/${campaign.id}/dispatch`);
    // Fixed at the dispatch: a later change of subscription does not alter this list.
    campaigns(town).set(
      subject,
      names.filter((name) => !gone(town).has(name)),
    );
  },
});

/** On the page that each mail names. */
export const changeSubscription = step<{ customer: Customer }>({
  hasHappened: true,
  weight: 2,
  draw: (choice) => ({ customer: choice.one(names) }),
  says: ({ customer }, town) =>
    gone(town).has(customer) ? `${customer} wants campaigns again.` : `${customer} wants no more campaigns.`,
  take: async ({ customer }, town) => {
    // `delete` tells whether he had left. If so he is back now, otherwise he is added.
    const isBack = gone(town).delete(customer);
    if (!isBack) gone(town).add(customer);
    setSubscription({ company: new Context(town.store, { orgId: ORG }), email: mailOf(customer) }, isBack);
    await Promise.resolve();
  },
});
