/** The content of an uploaded file is not what its sender says, or is damaged. */
export class WrongContent extends Error {}
