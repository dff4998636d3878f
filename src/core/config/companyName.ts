/** How a company is called towards people: by the name it chose for itself, or by its legal one. */
export const companyName = (org?: { orgCodinome?: string; name?: string }): string =>
  org?.orgCodinome || org?.name || "";
