/** What the boxes about updates say. */
export const UPDATE_LABELS = {
  'en-US': {
    availableTitle: 'Update Available',
    // Goes into the detail of the offer's box: with '2.0.0' and '1.0.0' it begins "Version 2.0.0
    // is available (current 1.0.0)." The updater's test matches these words.
    available: (version: string, current: string) =>
      `Version ${version} is available (current ${current}).\nDownload now? The download runs in the background; you will be prompted to install when ready.`,
    download: 'Download',
    later: 'Later',
    downloadedTitle: 'Update Ready',
    // The promise in its second line holds because initUpdater sets autoInstallOnAppQuit.
    downloaded: (version: string) =>
      `Version ${version} has been downloaded.\nIt will be installed automatically when you quit the app.`,
    upToDateTitle: 'Check for Updates',
    upToDate: (current: string) => `You are up to date (${current}).`,
    checkFailedTitle: 'Update Check Failed',
    // The reason is only the first line of an error's message. The guard, address and refusal
    // texts below are thrown as errors and end up in here, so they must stay on one line.
    checkFailed: (reason: string) => `Could not check for updates: ${reason}`,
    noCompanyServer: 'Updates come from a company server, and this workbench belongs to none.',
    credentialGuard: 'The update security component is unavailable. Restart the app and try again.',
    unsafe: (address: string) =>
      `Updates are taken over https only, and the company server’s address is ${address}.`,
    refused: 'This copy of the application was not installed, so it cannot update itself.',
  },
  'zh-CN': {
    availableTitle: '发现新版本',
    // Callers pick a table by locale and use it blindly, so both languages need the same keys with
    // the same parameters.
    available: (version: string, current: string) =>
      `新版本 ${version} 已发布（当前 ${current}）。\n是否现在下载？下载在后台进行，完成后会提示安装。`,
    download: '下载',
    later: '以后再说',
    downloadedTitle: '更新已就绪',
    downloaded: (version: string) => `新版本 ${version} 已下载完成。\n将在退出应用后自动安装。`,
    upToDateTitle: '检查更新',
    upToDate: (current: string) => `当前已是最新版本（${current}）。`,
    checkFailedTitle: '检查更新失败',
    checkFailed: (reason: string) => `无法检查更新：${reason}`,
    noCompanyServer: '尚未配置企业服务器，无法检查更新。',
    credentialGuard: '更新安全组件不可用，请重启应用后重试。',
    unsafe: (address: string) => `仅通过 https 获取更新，而企业服务器的地址是 ${address}。`,
    refused: '当前运行的不是已安装的应用，无法自动更新。',
  },
};
