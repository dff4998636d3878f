/** Updates copied names of folders, audiences and texts after a change. */
import { FolderSchema } from "#schema/folder/folder_pb.js";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { AutomationSchema } from "#schema/marketing_automation/marketing_automation_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { followRecords } from "../../core/records.ts";

const names = [
  { named: FolderSchema, member: "folder", bearers: [CampaignSchema, CreativeSchema, SegmentSchema] },
  { named: SegmentSchema, member: "segment", bearers: [CampaignSchema, AutomationSchema] },
  { named: CreativeSchema, member: "creative", bearers: [CampaignSchema] },
] as const;

followRecords((store, desc, { org, id }) => {
  for (const { named, member, bearers } of names) {
    if (named !== desc) continue;
    const context = new Context(store, { orgId: org });
    // What was sent goes on telling to whom and with what text; a folder that is gone holds nothing. It may come back.
    const name = context.records(named).find(id)?.name ?? (named === FolderSchema ? "" : undefined);
    if (name === undefined) continue;
    for (const bearer of bearers) {
      const found = context.records(bearer).list({ match: { [`${member}Id`]: id } }) as JsonObject[];
      // Write without a version and without a new date, since no user has changed these records.
      for (const record of found)
        if ((record[`${member}Name`] ?? "") !== name)
          store.put(bearer.typeName, org, { id: String(record.id), data: { ...record, [`${member}Name`]: name } });
    }
  }
});
