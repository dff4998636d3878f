/** Creatives: the texts of campaigns, with the variables that they use. */
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { CreativeSchema, CreativeService, type CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import { cleanMail } from "../../../src/modules/marketing/shared/mailHtml.ts";
import { variablesIn } from "../../../src/modules/messages/shared/variables.ts";
import { tellsWriters } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { livesOn } from "../../core/uses.ts";
import { importDesign } from "./canva.ts";
import { textRevision } from "./content.ts";
import { keep } from "./counters.ts";
import { demandSender } from "./dispatch.ts";

const service = CreativeService.method;
tellsWriters(CreativeSchema);

/**
 * Writes the derived members of a stored creative: its cleaned HTML and the variables of both
 * texts. Variables are read from the HTML as it came in, not from the cleaned one, and a missing
 * text counts as empty. The creative must already have an id, so callers store it first and run
 * both writes in one transaction.
 */
const completed = (context: Context, { htmlContent = "", ...creative }: CreativeJson): CreativeJson =>
  context.records(CreativeSchema).update(
    creative.id!,
    {
      ...creative,
      htmlContent: cleanMail(htmlContent),
      variables: variablesIn(`${htmlContent} ${creative.textContent ?? ""}`),
    },
    { version: false },
  );

rule(service.create, (request, context, generic) =>
  context.transaction(() => ({ creative: completed(context, generic(request).creative!) })),
);
rule(service.update, (request, context, generic) =>
  context.transaction(() => {
    const campaigns = context.records(CampaignSchema);
    // Read before `generic` stores the change, because the comparison below needs the old text.
    const before = context.records(CreativeSchema).get(request.id || request.creative?.id || "");
    const creative = completed(context, generic(request).creative!);
    const match = { creativeId: creative.id, status: "CAMPAIGN_STATUS_SCHEDULED" } as const;
    // An equal revision means no scheduled campaign is affected, so the query, the permission
    // check and the new sender are all skipped.
    const planned = textRevision(creative) === textRevision(before) ? [] : campaigns.list({ match, limit: 0 });
    // The update is already written here, so a refusal depends on the enclosing transaction to
    // undo it.
    if (planned.length) demandSender(context);
    // Who changes what will be said is who says it.
    const { id: sentBy, name: sentByName } = context.user;
    // When the campaign is due, `startPlanned` acts as `sentBy` and demands that user's right to
    // send.
    for (const campaign of planned) keep(context, { ...campaign, sentBy, sentByName });
    return { creative };
  }),
);

/**
 * Shared by both links below; the status filter leaves out campaigns that are not scheduled.
 */
const planned = {
  by: CampaignSchema,
  words: ["a campanha programada", "campanhas programadas"] as const,
  only: [{ fieldName: "status", value: "CAMPAIGN_STATUS_SCHEDULED" }],
  remedy: "Troque ali, ou cancele a programação,",
};
livesOn({ ...planned, of: CreativeSchema, at: "creativeId" });
livesOn({ ...planned, of: SegmentSchema, at: "segmentId" });

rule(service.list, (request, _context, generic) => {
  const { templateType, filter } = request;
  // Adds the template type to the caller's own conditions instead of replacing them: one condition
  // plus `templateType` "email" gives two.
  const conditions = [
    ...(filter?.conditions ?? []),
    ...(templateType ? [{ fieldName: "templateType", value: templateType }] : []),
  ];
  return generic({ ...request, filter: { ...filter, conditions } });
});

rule(service.importTemplate, ({ template = {} }, context) => {
  const { name = "", channel = "email", category, htmlContent = "", textContent = "" } = template;
  // A name and at least one of the two texts are required; a missing template becomes an empty
  // object and is refused here as well.
  if (!name || !(htmlContent || textContent)) throw invalid("Este modelo está vazio.", "template");
  const tags = category ? [category] : [];
  return context.transaction(() => ({
    creative: completed(
      context,
      context
        .records(CreativeSchema)
        .create({ name, templateType: channel, htmlContent, textContent, tags, source: "library" }),
    ),
  }));
});

// Creates no creative: the caller gets the link, title and id of the imported file.
rule(service.importCanva, async ({ design_id: id = "" }, context) => {
  const { file, title } = await importDesign(context, id);
  return { url: file.link, title, file_id: file.id };
});
