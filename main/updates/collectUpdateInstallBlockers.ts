interface Worker {
  hasActiveWork(): boolean;
}

interface WorkSources {
  productShotService: Worker;
  videoGenerationService: Worker;
  aiRatioAdaptationService: Worker;
  canvasWorkflowRunner: Worker;
  canvasAiEditService: Worker;
  runningExports: { readonly isActive: boolean };
}

/** Names the kinds of work that an end of the app would cut off: quitting asks first, an update has to wait. */
export function collectUpdateInstallBlockers(sources: WorkSources): string[] {
  const kinds: [name: string, isRunning: boolean][] = [
    ['图片生成', sources.productShotService.hasActiveWork()],
    ['视频生成', sources.videoGenerationService.hasActiveWork()],
    ['AI 扩图', sources.aiRatioAdaptationService.hasActiveWork()],
    ['画布 AI 修图', sources.canvasAiEditService.hasActiveWork()],
    ['无限画布工作流', sources.canvasWorkflowRunner.hasActiveWork()],
    ['文件导出', sources.runningExports.isActive],
  ];
  return kinds.filter(([, isRunning]) => isRunning).map(([name]) => name);
}
