// Runs inside a measured page: counts its frames and long tasks, and writes plain text as a baseline.

globalThis.startCounting = () => {
  // Belongs to one call of `startCounting`; the `stopCounting` made below reads it, so it exists
  // only after counting has started.
  const seen = { frames: 0, longTasks: [], since: performance.now() };
  const count = () => {
    seen.frames++;
    requestAnimationFrame(count);
  };
  requestAnimationFrame(count);
  new PerformanceObserver(list => {
    seen.longTasks.push(...list.getEntries().map(({ duration }) => duration));
  }).observe({ type: 'longtask' });
  // 120 frames in 2,000 ms give 60 a second. It only reads: the counting itself goes on.
  globalThis.stopCounting = () => ({
    framesPerSecond: (seen.frames * 1000) / (performance.now() - seen.since),
    longTasks: seen.longTasks,
  });
};

globalThis.writePlainText = ({ length, stepLength, stepMs }) =>
  new Promise(resolve => {
    const text = document.createElement('p');
    document.body.replaceChildren(text);
    const timer = setInterval(() => {
      // "text " has five characters, so a `stepLength` of 60 adds twelve words.
      text.textContent += 'text '.repeat(stepLength / 5);
      scrollTo(0, document.body.scrollHeight);
      if (text.textContent.length < length) return;
      clearInterval(timer);
      resolve();
    }, stepMs);
  });
