/** By how they begin, these are known wherever they stand. Those that websites show to everybody are none of them. */
export const TOKENS =
  /(?<![\w-])(?:(?:gh[oprsu]|hf|npm|gsk|ntn|figd|r8|dop_v1|lin_api|shp(?:at|ca|pa|ss)|[rs]k_live)_[A-Za-z0-9]{16,}|github_pat_\w{16,}|glpat-[\w-]{16,}|xox[a-z]-[\w-]{10,}|(?:tvly|pplx|xai)-[\w-]{16,}|AKIA[A-Z0-9]{16}|sk-(?:[a-z\d]+-)*\w{32,})/g;

export const findTokens = (text: string): { index: number; value: string }[] =>
  [...text.matchAll(TOKENS)].map(({ index, 0: value }) => ({ index, value }));
