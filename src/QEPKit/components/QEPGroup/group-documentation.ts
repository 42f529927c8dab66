/** Explains the kinds of groups. The page has a section for each language, under its code. */
export const groupDocumentation = {
  page: `${import.meta.env.BASE_URL}pages/groups.html`,
};

export function groupDocumentationAddress(): string {
  return `${groupDocumentation.page}#${document.documentElement.lang}`;
}
