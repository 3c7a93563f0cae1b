let segmenter: Intl.Segmenter | undefined;

/** A text in its words and what stands between them, in whatever script. The dictionaries are loaded at the first use. */
export function wordSegments(text: string): Intl.SegmentData[] {
  segmenter ??= new Intl.Segmenter('zh', { granularity: 'word' });
  return Array.from(segmenter.segment(text));
}
