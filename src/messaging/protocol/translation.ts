/** These services tell their failures in a record of their own, beside the answer's status. */
interface ServiceResult {
  CmdErrorCode: { ErrorCode: number; ErrorInfo?: string };
}

export interface TranslateRequest {
  SourceText: string[];
  /** "auto" lets the service find out. */
  Source: string;
  Target: string;
  FromAccount?: string;
  SDKAppID?: number;
}

export interface TranslateAnswer extends ServiceResult {
  /** In the order of the request. */
  TargetText?: string[];
}

export interface SpeechToTextRequest {
  BytesUrl: string;
  BytesEngServiceType: string;
  BytesVoiceFormat: string;
  Uint32Sdkappid?: number;
  Uint64SourceType?: number;
}

export interface SpeechToTextAnswer extends ServiceResult {
  BytesResult?: string;
}
